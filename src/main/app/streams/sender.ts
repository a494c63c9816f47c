import type { Page } from '#host';
import { logger } from '../../storage/logging';

const log = logger.child('SAFE_WEB_CONTENTS_SENDER');

interface SenderOptions {
  /** The page that began the request. */
  sender: Page;
  /** What the log calls the request. */
  context: string;
  /** The request can be heard again after the page was loaded anew. */
  outlivesReload?: boolean;
  /** Called once when the page goes away, so that nothing runs for nobody. */
  onDestroyed?: () => void;
}

/** Sends the pieces of one streamed request to the page that asked, as long as it is there. */
export function createSafeWebContentsSender(options: SenderOptions) {
  const { sender, context, outlivesReload, onDestroyed } = options;
  let isGone = false;
  const cleanup = outlivesReload ? sender.onGone(goAway) : sender.onLeft(goAway);

  function goAway() {
    if (isGone) return;
    isGone = true;
    cleanup();
    onDestroyed?.();
  }

  /** False when the page is gone. */
  function send(channel: string, payload?: unknown): boolean {
    try {
      const isSent = sender.send(channel, payload);
      if (!isSent) goAway();
      return isSent;
    } catch (error) {
      log.warn('Failed to send IPC event to renderer.', { context, channel, error });
      throw error;
    }
  }

  return { send, cleanup };
}
