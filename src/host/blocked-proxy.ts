import { createServer } from 'node:net';
import { ORIGIN } from './page-server';

/**
 * The proxy through which the browser would reach any network. It refuses every connection except the first window's,
 * which hangs until the program loads a page. That window already has the address of the pages, so the browser does not
 * need a new process for them.
 */
interface BlockedProxy {
  port: number;
  close(): void;
}

export const FIRST_ADDRESS = `${ORIGIN}/`;

const FIRST_REQUEST = `CONNECT ${new URL(ORIGIN).hostname}:443 `;

export async function startBlockedProxy(): Promise<BlockedProxy> {
  const server = createServer((socket) => {
    // The browser breaks the connection when it ends. Without a listener that error would end the program.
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
