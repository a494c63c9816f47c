import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { DebuggingLine } from './debugging';

/** How long a browser may take to end by itself, in milliseconds. It writes down last what pages remember. */
const PATIENCE = 20_000;

/** A browser that nobody but the program talks to. It ends with the program, however that ends. */
export class BrowserProcess {
  private readonly process: ChildProcess;
  readonly line: DebuggingLine;
  /** How it ended: its exit status, null when it was killed, and the last that it said. */
  readonly ended: Promise<{ exitCode: number | null; lastWords: string }>;

  constructor(executable: string, args: string[], env = process.env) {
    this.process = spawn(executable, ['--remote-debugging-pipe', ...args], {
      env,
      // A signal for the program's own group, as a terminal sends it, lets the page save first.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    const [, , words, writer, reader] = this.process.stdio;
    this.line = new DebuggingLine(writer as Writable, reader as Readable);
    let lastWords = '';
    (words as Readable).on('data', (text) => {
      lastWords = (lastWords + text).slice(-8000);
    });
    this.ended = new Promise((resolve) => {
      this.process.once('error', (error) => resolve({ exitCode: null, lastWords: error.message }));
      this.process.once('exit', (exitCode) => resolve({ exitCode, lastWords }));
    });
  }

  get id() {
    return this.process.pid;
  }

  async close() {
    this.line.browser.send('Browser.close').catch(() => {});
    const timer = new AbortController();
    const late = wait(PATIENCE, 'late', { signal: timer.signal }).catch(() => {});
    if ((await Promise.race([this.ended, late])) === 'late') this.process.kill('SIGKILL');
    timer.abort();
  }
}
