import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

export interface MessageFile {
  name: string;
  path: string;
}

/**
 * Files that carry large messages to a page. For a whole manuscript that is five times as fast as the pipe to the
 * browser, which stays free meanwhile.
 */
export class MessageFiles {
  private sent = 0;

  constructor(private readonly folder: string) {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  /**
   * Writes a message into a file, which stays until the page has read it. Null when the file cannot be written: the
   * message then goes through the pipe.
   */
  write(content: string): MessageFile | null {
    this.sent += 1;
    const name = String(this.sent);
    const path = join(this.folder, name);
    try {
      writeFileSync(path, content, { mode: 0o600 });
      return { name, path };
    } catch {
      return null;
    }
  }

  async remove(name: string) {
    // The page sends this name. Any other one could be the path of a file of the writer.
    if (/^\d+$/.test(name)) await rm(join(this.folder, name), { force: true });
  }
}
