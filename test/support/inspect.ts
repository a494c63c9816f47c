import { type Browser, type ConnectionTransport, connect } from 'puppeteer-core';
import type { Desktop } from '#host';

/** Commands of the guest get ids of their own, so that no answer is mistaken. */
const GUEST_IDS = 1_000_000_000;

/** The program's browser as the testing library shows it: a guest on the line that the program itself speaks on. */
export async function inspect({ line }: Desktop): Promise<Browser> {
  const { sessionId } = await line.browser.send('Target.attachToBrowserTarget');
  const sessions = new Set([sessionId]);
  const transport: ConnectionTransport = {
    send(text) {
      const message = JSON.parse(text);
      line.write({ sessionId, ...message, id: message.id + GUEST_IDS });
    },
    close() {
      end();
      line.browser.send('Target.detachFromTarget', { sessionId }).catch(() => {});
    },
  };
  const end = line.onMessage((message) => {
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
