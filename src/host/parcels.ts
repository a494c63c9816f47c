import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * What is too large for the pipe to a browser travels as a file that the page reads: five times as fast for a whole
 * manuscript, and the browser stays free meanwhile.
 */
export class Parcels {
  private readonly folder: string;
  private sent = 0;

  constructor(folder: string) {
    this.folder = folder;
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  /** The path of a file with this content. It stays until the page has taken it out. */
  pack(content: string): string {
    this.sent += 1;
    const path = join(this.folder, String(this.sent));
    writeFileSync(path, content, { mode: 0o600 });
    return path;
  }

  async remove(name: string) {
    if (/^\d+$/.test(name)) await rm(join(this.folder, name), { force: true });
  }
}
