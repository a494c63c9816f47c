import { type Browser, type ConnectionTransport, connect } from 'puppeteer-core';
import type { Desktop } from '#host';

/** Commands of the guest get ids of their own, so that no answer is mistaken. */
const GUEST_IDS = 1_000_000_000;

/** The program's browser as the testing library shows it, over the connection that the program itself uses. */
export async function inspect({ connection }: Desktop): Promise<Browser> {
  const { sessionId } = await connection.browser.send('Target.attachToBrowserTarget');
  const sessions = new Set([sessionId]);
  const transport: ConnectionTransport = {
    send(text) {
      const message = JSON.parse(text);
      connection.write({ sessionId, ...message, id: message.id + GUEST_IDS });
    },
    close() {
      end();
      connection.browser.send('Target.detachFromTarget', { sessionId }).catch(() => {});
    },
  };
  const end = connection.onMessage((message) => {
    if (!message.sessionId || !sessions.has(message.sessionId)) return;
    if (message.method === 'Target.attachedToTarget')
      sessions.add((message.params as { sessionId: string }).sessionId);
    const { sessionId: speaker, id, ...rest } = message;
    const heard = {
      ...rest,
      ...(speaker !== sessionId && { sessionId: speaker }),
      ...(id !== undefined && { id: id - GUEST_IDS }),
    };
    setImmediate(() => transport.onmessage?.(JSON.stringify(heard)));
  });
  return connect({ transport, defaultViewport: null });
}
