import { type Browser, type ConnectionTransport, connect, Page } from 'puppeteer-core';
import type { Desktop } from '#host';

/** The first command id of the testing library. The program itself uses lower ids on the same connection. */
const GUEST_IDS = 1_000_000_000;

const { locator } = Page.prototype;
/**
 * A locator takes an element for one at rest if two frames show it at the same place. But so do the first two frames of a
 * transition, so all transitions end before it acts.
 */
Page.prototype.locator = function (this: Page, ...target: Parameters<typeof locator>) {
  return locator.apply(this, target).filter(() => {
    for (const animation of document.getAnimations())
      if (animation instanceof CSSTransition) animation.finish();
    return true;
  });
} as typeof locator;

/** Connects the testing library to the program's browser, over the program's own connection. */
export async function inspect({ connection }: Desktop): Promise<Browser> {
  const { sessionId } = await connection.browser.send('Target.attachToBrowserTarget');
  return inspectThrough(connection, sessionId);
}

/** The same for a connection that only passes messages on. `sessionId` names a session with the browser itself. */
export function inspectThrough(
  connection: Pick<Desktop['connection'], 'write' | 'onMessage'>,
  sessionId: string,
): Promise<Browser> {
  const sessions = new Set([sessionId]);
  const transport: ConnectionTransport = {
    send(text) {
      const message = JSON.parse(text);
      connection.write({ sessionId, ...message, id: message.id + GUEST_IDS });
    },
    close() {
      end();
      connection.write({ id: GUEST_IDS, method: 'Target.detachFromTarget', params: { sessionId } });
    },
  };
  const end = connection.onMessage((message) => {
    if (!message.sessionId || !sessions.has(message.sessionId)) return;
    if (message.method === 'Target.attachedToTarget')
      sessions.add((message.params as { sessionId: string }).sessionId);
    const { sessionId: messageSession, id, ...rest } = message;
    const ownMessage = {
      ...rest,
      ...(messageSession !== sessionId && { sessionId: messageSession }),
      ...(id !== undefined && { id: id - GUEST_IDS }),
    };
    setImmediate(() => transport.onmessage?.(JSON.stringify(ownMessage)));
  });
  // No test reads network events, and each loaded file causes several.
  return connect({ transport, defaultViewport: null, networkEnabled: false, issuesEnabled: false });
}
