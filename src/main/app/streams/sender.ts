import type { Page } from '#host';
import { logger } from '../../storage/logging';

const log = logger.child('SAFE_WEB_CONTENTS_SENDER');

interface SenderOptions {
  /** The page that has made the request. */
  sender: Page;
  /** The name of the request in the log. */
  context: string;
  /** Whether the page can still receive the answer after a reload. */
  outlivesReload?: boolean;
  /** Called once when the page closes, so that the request can be stopped. */
  onDestroyed?: () => void;
}

/** Sends the parts of a streamed answer to a page, as long as the page is open. */
export function createSafeWebContentsSender(options: SenderOptions) {
  const { sender, context, outlivesReload, onDestroyed } = options;
  let isGone = false;
  const cleanup = outlivesReload ? sender.onGone(handleClosed) : sender.onLeft(handleClosed);

  function handleClosed() {
    if (isGone) return;
    isGone = true;
    cleanup();
    onDestroyed?.();
  }

  /** Returns false when the page is closed. */
  function send(channel: string, payload?: unknown): boolean {
    try {
      const isSent = sender.send(channel, payload);
      if (!isSent) handleClosed();
      return isSent;
    } catch (error) {
      log.warn('Failed to send IPC event to renderer.', { context, channel, error });
      throw error;
    }
  }

  return { send, cleanup };
}
