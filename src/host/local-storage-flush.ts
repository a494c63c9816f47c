import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** The time that a busy browser may take to write the local storage. */
const WRITE_TIMEOUT_MS = 5000;

/** The time that a page may take to set its mark. One that hangs is closed without a mark. */
const MARK_TIMEOUT_MS = 2000;

/** The time between two looks whether the browser has written something. */
const SYNC_INTERVAL_MS = 500;

/**
 * Makes sure that the local storage of pages reaches the disk. The browser writes it a second late and loses that when it
 * ends earlier. So each page stores a mark when it closes, and the browser is ended once that mark is in its files.
 */
export class LocalStorageFlush {
  private readonly folder: string;
  private readonly syncTimer = setInterval(() => this.sync(), SYNC_INTERVAL_MS).unref();
  private synced: string | undefined;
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
    clearInterval(this.syncTimer);
    await this.sync();
  }

  /** Has the system store what the browser has written. By itself it may wait half a minute, and a power cut loses that. */
  private async sync() {
    try {
      const path = this.logs().at(-1)!;
      const written = `${path} ${statSync(path).size}`;
      if (written === this.synced) return;
      const file = await open(path, 'r+');
      await file.datasync().finally(() => file.close());
      this.synced = written;
    } catch {
      // The browser has not written anything yet, stores it elsewhere, or has just replaced the file.
    }
  }

  private logs(): string[] {
    const names = readdirSync(this.folder).filter((name) => name.endsWith('.log'));
    return names.sort().map((name) => join(this.folder, name));
  }

  private isWritten(): boolean {
    const { mark } = this;
    if (!mark) return true;
    try {
      return this.logs().some((path) => readFileSync(path).includes(mark));
    } catch {
      // This browser stores it elsewhere, so there is nothing to wait for.
      return true;
    }
  }
}
