import type { Page } from '#host';
import type { Push } from '#shared/channels/define';
import { logger } from '../storage/logging';

const log = logger.child('MAIN');

/** Tells every open window: `broadcast(channels.loreEvents.onChange, { … })`. */
export type Broadcast = <Payload>(event: Push<Payload>, payload: Payload) => void;

/** Each window hears for itself; one that went away keeps nothing from the others. */
export function broadcastToAllWindows(pages: () => Iterable<Page>): Broadcast {
  return (event, payload) => {
    for (const page of pages()) sendToWindow(page, event, payload);
  };
}

/** True when the event is on its way; never fails its caller. */
export function sendToWindow<Payload>(
  page: Page | null | undefined,
  { channel }: Push<Payload>,
  payload: Payload,
): boolean {
  try {
    return page?.send(channel, payload) ?? false;
  } catch (error) {
    log.warn('Failed to send IPC event to renderer.', { context: channel, channel, error });
    return false;
  }
}
