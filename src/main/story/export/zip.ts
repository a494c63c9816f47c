import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';

const deflate = promisify(deflateRaw);

// The marks with which the parts of an archive begin
const FILE = 0x04034b50;
const DIRECTORY_ENTRY = 0x02014b50;
const END = 0x06054b50;

/** The version of the format that a program must know to unpack the archive: 2.0. */
const VERSION = 20;
const UTF8_NAMES = 0x0800;
const DEFLATED = 8;
/** A fixed date for all files, so that the same content always gives the same archive. */
const MIDNIGHT = 0;
const FIRST_OF_JANUARY_1980 = 0x21;

/**
 * Creates a zip archive. The compression does not block other requests. The zeros stand for optional parts that the
 * archive does not have, such as comments.
 */
export async function zip(files: { name: string; content: Buffer }[]): Promise<Buffer> {
  const entries: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;

  for (const { name, content } of files) {
    const packed = await deflate(content);
    const path = Buffer.from(name, 'utf8');
    const facts = uint(
      [2, UTF8_NAMES],
      [2, DEFLATED],
      [2, MIDNIGHT],
      [2, FIRST_OF_JANUARY_1980],
      [4, crc32(content)],
      [4, packed.length],
      [4, content.length],
      [2, path.length],
      [2, 0],
    );
    const entry = Buffer.concat([uint([4, FILE], [2, VERSION]), facts, path, packed]);
    entries.push(entry);
    directory.push(
      uint([4, DIRECTORY_ENTRY], [2, VERSION], [2, VERSION]),
      facts,
      uint([2, 0], [2, 0], [2, 0], [4, 0], [4, offset]),
      path,
    );
    offset += entry.length;
  }

  const index = Buffer.concat(directory);
  const end = uint(
    [4, END],
    [2, 0],
    [2, 0],
    [2, files.length],
    [2, files.length],
    [4, index.length],
    [4, offset],
    [2, 0],
  );
  return Buffer.concat([...entries, index, end]);
}

/** Encodes numbers in little-endian order. The widths are in bytes. */
function uint(...fields: [width: number, value: number][]): Buffer {
  const buffer = Buffer.alloc(fields.reduce((sum, [width]) => sum + width, 0));
  let offset = 0;
  for (const [width, value] of fields) offset = buffer.writeUIntLE(value, offset, width);
  return buffer;
}
