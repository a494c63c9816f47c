import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { DevToolsConnection } from './devtools-connection';

/** The time that a browser may take to write its local storage and end. */
const CLOSE_TIMEOUT_MS = 20_000;

/**
 * A browser that only the program controls, through a pipe. It ends with the program, even when the program crashes.
 */
export class BrowserProcess {
  private readonly process: ChildProcess;
  readonly connection: DevToolsConnection;
  /** The exit status (null when it was killed) and the end of the browser's error output. */
  readonly ended: Promise<{ exitCode: number | null; errorOutput: string }>;

  constructor(executable: string, args: string[], env = process.env) {
    this.process = spawn(executable, ['--remote-debugging-pipe', ...args], {
      env,
      // Ctrl+C in a terminal signals the program's whole process group. The browser is kept out of it, since its page
      // must save first.
      detached: process.platform !== 'win32',
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    const [, , errorStream, writer, reader] = this.process.stdio;
    this.connection = new DevToolsConnection(writer as Writable, reader as Readable);
    let errorOutput = '';
    (errorStream as Readable).on('data', (text) => {
      errorOutput = (errorOutput + text).slice(-8000);
    });
    this.ended = new Promise((resolve) => {
      this.process.once('error', (error) => resolve({ exitCode: null, errorOutput: error.message }));
      this.process.once('exit', (exitCode) => resolve({ exitCode, errorOutput }));
    });
  }

  get id() {
    return this.process.pid;
  }

  async close() {
    // The browser may end before it answers.
    this.connection.browser.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => this.process.kill('SIGKILL'), CLOSE_TIMEOUT_MS);
    await this.ended;
    clearTimeout(timer);
  }
}
