import { createServer } from 'node:net';

/**
 * The browser's only way to any network, and it leads nowhere. Behind it is nothing but the address that the first
 * window begins with: the answer is that there is no page. The window then keeps the process that it has for the
 * program's page, where any other first page would cost it a new one.
 */
export interface Door {
  port: number;
  close(): void;
}

/** A Linux desktop knows the window by this name, whatever it shows later. */
export const FIRST_ADDRESS = 'http://tamberlyn/';

const NO_PAGE = 'HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n';

export async function openDoor(): Promise<Door> {
  const server = createServer((visitor) => {
    visitor.on('error', () => {});
    visitor.once('data', (request) => {
      if (request.toString('latin1').startsWith(`GET ${FIRST_ADDRESS} `)) visitor.end(NO_PAGE);
      else visitor.destroy();
    });
  });
  // Nobody needs the program only because its door is open.
  server.unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as { port: number };
  return { port, close: () => server.close() };
}
