import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import type { Backdrop } from './backdrop';
import type { Session } from './debugging';

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

interface PageFile {
  type: string;
  content: Buffer;
}

/** The one origin of all pages. Nothing answers there but the program itself. */
export const ORIGIN = 'https://tamberlyn.localhost';

/** What a frame that asks for a document gets. */
export type Welcome = 'page' | 'blank' | 'nothing';

interface ServerOptions {
  pageFolder: string;
  /** For a window whose page has not come yet. */
  backdrop: Backdrop;
  /** Sent with every answer. */
  headers: Record<string, string>;
  welcome(frame: string, address: URL): Welcome;
}

/** Answers every request of every page from the folder of the built pages. What asks for another origin gets nothing. */
export async function servePages(browser: Session, options: ServerOptions) {
  browser.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId }) => {
    const address = new URL(request.url);
    const isOwn = address.origin === ORIGIN;
    const welcome = isOwn && resourceType === 'Document' ? options.welcome(frameId, address) : 'page';
    const file = isOwn && welcome !== 'nothing' && (await readFileFor(welcome, address, options));
    const answer = file
      ? browser.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders: headerList({ ...options.headers, 'Content-Type': file.type }),
          body: file.content.toString('base64'),
        })
      : browser.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    await answer.catch(() => {});
  });
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

async function readFileFor(
  welcome: Welcome,
  address: URL,
  { backdrop, pageFolder }: ServerOptions,
): Promise<PageFile | null> {
  return welcome === 'blank'
    ? { type: TYPES['.html']!, content: Buffer.from(backdrop.document) }
    : readPageFile(pageFolder, address);
}

/** Null when the address stands for no file in the folder. */
async function readPageFile(folder: string, address: URL): Promise<PageFile | null> {
  try {
    const path = decodeURIComponent(address.pathname);
    const file = normalize(join(folder, path === '/' ? 'index.html' : path));
    if (!file.startsWith(normalize(folder) + sep)) return null;
    return { type: TYPES[extname(file)] ?? 'application/octet-stream', content: await readFile(file) };
  } catch {
    return null;
  }
}

function headerList(headers: Record<string, string>) {
  return Object.entries(headers).map(([name, value]) => ({ name, value }));
}
