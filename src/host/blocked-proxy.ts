import { createServer } from 'node:net';
import { ORIGIN } from './page-server';

/**
 * The proxy through which the browser would reach any network. It refuses every connection but the first window's: that
 * one hangs until the program loads a page. Because the address is already that of the pages, the browser keeps the
 * process that it has and need not start a new one.
 */
interface BlockedProxy {
  port: number;
  close(): void;
}

export const FIRST_ADDRESS = `${ORIGIN}/`;

const FIRST_REQUEST = `CONNECT ${new URL(ORIGIN).hostname}:443 `;

export async function startBlockedProxy(): Promise<BlockedProxy> {
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.once('data', (request) => {
      if (!request.toString('latin1').startsWith(FIRST_REQUEST)) socket.destroy();
    });
  });
  // The open server alone must not keep the program running.
  server.unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as { port: number };
  return { port, close: () => server.close() };
}
