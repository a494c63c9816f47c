import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import type { Session } from './devtools-connection';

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

/** The origin of all pages. Requests to it never leave the machine: the program answers them. */
export const ORIGIN = 'https://tamberlyn.localhost';

/**
 * Built files have a hash of their content in their names, so they never change. A page that loads again has them in its
 * memory, scripts already compiled.
 */
const lasting = { 'Cache-Control': 'max-age=31536000, immutable' };

interface ServerOptions {
  pageFolder: string;
  /** Headers of every response. */
  headers: Record<string, string>;
  /** Whether the frame belongs to a window or layer of the program. Others may not load any page. */
  isOwnFrame(frameId: string): boolean;
  /**
   * The first document of a window that the program is opening: only a background, until its page is loaded. Null for an
   * address that no such window has.
   */
  openingDocument(frameId: string, address: URL): string | null;
}

/** Answers every request of every page from the folder of the built pages. Requests to other origins fail. */
export async function servePages(browser: Session, options: ServerOptions) {
  browser.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId }) => {
    const isDocument = resourceType === 'Document';
    const file = await findFile(new URL(request.url), isDocument ? frameId : null, options);
    const answer = file
      ? browser.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders: headerList({
            ...options.headers,
            'Content-Type': file.type,
            ...(new URL(request.url).pathname.startsWith('/assets/') && lasting),
          }),
          body: file.content.toString('base64'),
        })
      : browser.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    // The page may have closed before its file was read.
    await answer.catch(() => {});
  });
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

/** `frameId` is the frame that requests a document. For scripts, images and the like it is null. */
async function findFile(
  address: URL,
  frameId: string | null,
  { pageFolder, isOwnFrame, openingDocument }: ServerOptions,
): Promise<PageFile | null> {
  if (address.origin !== ORIGIN) return null;
  if (frameId === null || isOwnFrame(frameId)) return readPageFile(pageFolder, address);
  const html = openingDocument(frameId, address);
  return html === null ? null : { type: TYPES['.html']!, content: Buffer.from(html) };
}

/** Null when the folder has no such file, or the path leads out of it. */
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
