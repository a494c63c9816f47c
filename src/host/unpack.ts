import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';

/** The entries of an archive, each with a function that reads its content. The archive is closed after the last one. */
async function* entriesOf(archive: string) {
  const { openPromise } = await import('yauzl');
  const zip = await openPromise(archive, { lazyEntries: true, autoClose: false });
  try {
    for await (const entry of zip.eachEntry()) yield { entry, read: () => zip.openReadStreamPromise(entry) };
  } finally {
    zip.close();
  }
}

/** Unpacks an archive. The reader refuses file names that lead out of the folder. */
export async function unpack(archive: string, folder: string) {
  for await (const { entry, read } of entriesOf(archive)) {
    const path = join(folder, entry.fileName);
    if (entry.fileName.endsWith('/')) {
      await mkdir(path, { recursive: true });
      continue;
    }
    await mkdir(dirname(path), { recursive: true });
    // An archive that was made on Windows has no permissions.
    const mode = (entry.externalFileAttributes >>> 16) & 0o777 || 0o644;
    await pipeline(await read(), createWriteStream(path, { mode }));
  }
}

/** The text of one file in an archive; null when there is no such file. */
export async function readFromArchive(archive: string, name: string): Promise<string | null> {
  for await (const { entry, read } of entriesOf(archive))
    if (entry.fileName === name) return await text(await read());
  return null;
}

/**
 * Extracts one file from any folder of an archive and returns its size; null when there is no such file. A file of
 * another size than expected is the wrong one and might fill the disk, so it is not written.
 */
export async function takeFromArchive(
  archive: string,
  name: string,
  { path, size, signal }: { path: string; size: number; signal: AbortSignal },
): Promise<number | null> {
  for await (const { entry, read } of entriesOf(archive)) {
    if (entry.fileName.split('/').at(-1) !== name) continue;
    if (entry.uncompressedSize !== size) return entry.uncompressedSize;
    // The reader fails when a file is longer than the archive says.
    await pipeline(await read(), createWriteStream(path, { flush: true }), { signal });
    return size;
  }
  return null;
}
