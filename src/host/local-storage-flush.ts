import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** The time that a busy browser may take to write the local storage. */
const WRITE_TIMEOUT_MS = 5000;

/** The time that a page may take to set its mark. One that hangs is closed without a mark. */
const MARK_TIMEOUT_MS = 2000;

/**
 * Makes sure that the local storage of pages reaches the disk. The browser writes it some seconds late and loses it
 * when it ends earlier. So each page stores a mark when it closes, and the browser is ended once that mark is in its
 * files.
 */
export class LocalStorageFlush {
  private readonly folder: string;
  private mark: string | undefined;

  constructor(profileFolder: string) {
    this.folder = join(profileFolder, 'Default', 'Local Storage', 'leveldb');
  }

  /**
   * Stores a mark in the page's local storage; `run` evaluates a script there. The browser would send `pagehide` only when
   * it closes the page. What the page stores then has to be there before the mark.
   */
  async leaveMark(run: (script: string) => Promise<unknown>) {
    const mark = randomUUID();
    const script = `dispatchEvent(new Event('pagehide')); localStorage.setItem('tamberlyn.lastMark', '${mark}'); true`;
    const marking = run(script);
    const isMarked = await Promise.race([marking, wait(MARK_TIMEOUT_MS, false, { ref: false })]);
    if (isMarked) this.mark = mark;
  }

  async waitUntilWritten() {
    const deadline = Date.now() + WRITE_TIMEOUT_MS;
    while (!this.isWritten() && Date.now() < deadline) await wait(10);
  }

  private isWritten(): boolean {
    const { mark } = this;
    if (!mark) return true;
    try {
      const logs = readdirSync(this.folder).filter((name) => name.endsWith('.log'));
      return logs.some((name) => readFileSync(join(this.folder, name)).includes(mark));
    } catch {
      // This browser stores it elsewhere, so there is nothing to wait for.
      return true;
    }
  }
}
