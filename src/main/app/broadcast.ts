import type { Page } from '#host';
import type { Push } from '#shared/channels/define';
import { logger } from '../storage/logging';

const log = logger.child('MAIN');

/** Sends an event to all open windows, as in `broadcast(channels.loreEvents.onChange, { … })`. */
export type Broadcast = <Payload>(event: Push<Payload>, payload: Payload) => void;

export function broadcastToAllWindows(pages: () => Iterable<Page>): Broadcast {
  return (event, payload) => {
    for (const page of pages()) sendToWindow(page, event, payload);
  };
}

/** Returns whether the event was sent. Never throws. */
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
