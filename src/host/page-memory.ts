import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** How long a busy browser may take to write down what pages remember, in milliseconds. */
const PATIENCE = 5000;

/** A page that does not answer for so long is closed without a mark, in milliseconds. */
const LONGEST_SILENCE = 2000;

/**
 * What pages remember, the browser writes down some seconds later, or when no page is left; one that ends in that moment
 * forgets it. So each page leaves a mark when it goes, and the browser ends when that can be found.
 */
export class PageMemory {
  private readonly folder: string;
  private mark: string | undefined;

  constructor(profileFolder: string) {
    this.folder = join(profileFolder, 'Default', 'Local Storage', 'leveldb');
  }

  /** `run` answers with what a script gives in the page. */
  async leaveMark(run: (script: string) => Promise<unknown>) {
    const mark = randomUUID();
    const isLeft = run(`localStorage.setItem('tamberlyn.lastMark', '${mark}'); true`);
    if (await Promise.race([isLeft, wait(LONGEST_SILENCE, false, { ref: false })])) this.mark = mark;
  }

  async writtenDown() {
    for (const start = Date.now(); !this.isWrittenDown() && Date.now() - start < PATIENCE; ) await wait(10);
  }

  private isWrittenDown(): boolean {
    const { mark } = this;
    if (!mark) return true;
    try {
      const logs = readdirSync(this.folder).filter((name) => name.endsWith('.log'));
      return logs.some((name) => readFileSync(join(this.folder, name)).includes(mark));
    } catch {
      // This browser keeps it elsewhere.
      return true;
    }
  }
}
