import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import type { Backdrop } from './backdrop';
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

/** The answer to a frame's request for a document. */
export type DocumentAnswer = 'page' | 'blank' | 'nothing';

interface ServerOptions {
  pageFolder: string;
  /** The background of windows whose page has not loaded yet. */
  backdrop: Backdrop;
  /** Headers of every response. */
  headers: Record<string, string>;
  answerDocument(frame: string, address: URL): DocumentAnswer;
}

/** Answers every request of every page from the folder of the built pages. Requests to other origins fail. */
export async function servePages(browser: Session, options: ServerOptions) {
  browser.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId }) => {
    const address = new URL(request.url);
    const isOwn = address.origin === ORIGIN;
    const kind = isOwn && resourceType === 'Document' ? options.answerDocument(frameId, address) : 'page';
    const file = isOwn && kind !== 'nothing' && (await readFileFor(kind, address, options));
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
  kind: DocumentAnswer,
  address: URL,
  { backdrop, pageFolder }: ServerOptions,
): Promise<PageFile | null> {
  return kind === 'blank'
    ? { type: TYPES['.html']!, content: Buffer.from(backdrop.document) }
    : readPageFile(pageFolder, address);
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
