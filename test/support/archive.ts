import { inflateRawSync } from 'node:zlib';

/** Returns the text of one file in a zip archive. */
export function readEntry(archive: Buffer, name: string): string {
  const directory = archive.lastIndexOf(name) - 46;
  const size = archive.readUInt32LE(directory + 20);
  const start = archive.readUInt32LE(directory + 42) + 30 + name.length;
  return inflateRawSync(archive.subarray(start, start + size)).toString();
}
