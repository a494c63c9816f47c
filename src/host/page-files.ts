/*
 * Maps a URL path to a file below one folder and reads it whole, with a content type chosen by its
 * extension.
 */
import { readFile } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';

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

export interface PageFile {
  type: string;
  content: Buffer;
}

/** The file that an address of the program's own origin stands for; null when there is none in the folder. */
export async function readPageFile(folder: string, address: URL): Promise<PageFile | null> {
  try {
    // Decoding comes before `normalize`, so that an encoded `..` is resolved before the folder
    // check; a malformed escape throws and gives null.
    const path = decodeURIComponent(address.pathname);
    const file = normalize(join(folder, path === '/' ? 'index.html' : path));
    // Without the separator, `/app/pages-old/x` would pass as part of `/app/pages`.
    if (!file.startsWith(normalize(folder) + sep)) return null;
    // Extensions are matched in lower case only: `.PNG` is sent as `application/octet-stream`.
    return { type: TYPES[extname(file)] ?? 'application/octet-stream', content: await readFile(file) };
  } catch {
    return null;
  }
}
