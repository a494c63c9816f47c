import { createServer } from 'node:net';
import { ORIGIN } from './page-server';

/**
 * The browser's only way to any network, and it leads nowhere. The first window begins with the address of the program's
 * pages and waits here until the program itself loads one there: so it keeps the process that it has, where a page of any
 * other address would cost it a new one.
 */
export interface Door {
  port: number;
  close(): void;
}

export const FIRST_ADDRESS = `${ORIGIN}/`;

const FIRST_WORDS = `CONNECT ${new URL(ORIGIN).hostname}:443 `;

export async function openDoor(): Promise<Door> {
  const server = createServer((visitor) => {
    visitor.on('error', () => {});
    visitor.once('data', (request) => {
      if (!request.toString('latin1').startsWith(FIRST_WORDS)) visitor.destroy();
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
