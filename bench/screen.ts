import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, fstatSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';

/** What stood on the screen from a moment on: one point of each square of a few pixels. */
export interface Picture {
  at: number;
  points: Uint32Array;
}

const SQUARE = 4;

/** A screen that nobody looks at. What is drawn on it can be read at any time. */
export class Screen {
  private readonly server: ChildProcess;
  private readonly folder: string;
  private readonly file: number;
  private readonly buffer: Buffer;
  readonly display: string;

  /** Null on a machine that has no such screens. */
  static async open(width: number, height: number): Promise<Screen | null> {
    const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-screen-'));
    const size = `${width}x${height}x24`;
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', size, '-fbdir', folder], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const number = await new Promise<string | null>((resolve) => {
      server.once('error', () => resolve(null));
      server.once('exit', () => resolve(null));
      (server.stdio[3] as Readable).once('data', (text) => resolve(String(text).trim()));
    });
    if (number !== null) return new Screen(server, folder, `:${number}`);
    rmSync(folder, { recursive: true, force: true });
    return null;
  }

  private constructor(server: ChildProcess, folder: string, display: string) {
    this.server = server;
    this.folder = folder;
    this.display = display;
    this.file = openSync(join(folder, 'Xvfb_screen0'), 'r');
    this.buffer = Buffer.alloc(fstatSync(this.file).size);
  }

  read(): Picture {
    const at = Date.now();
    readSync(this.file, this.buffer, 0, this.buffer.length, 0);
    const header = (field: number) => this.buffer.readUInt32BE(field * 4);
    const [width, height, rowLength] = [header(4), header(5), header(12)];
    const pixels = header(0) + header(19) * 12;
    const columns = Math.floor(width / SQUARE);
    const points = new Uint32Array(columns * Math.floor(height / SQUARE));
    for (let point = 0; point < points.length; point += 1) {
      const row = Math.floor(point / columns) * SQUARE;
      const column = (point % columns) * SQUARE;
      points[point] = this.buffer.readUInt32LE(pixels + row * rowLength + column * 4);
    }
    return { at, points };
  }

  /** Every new picture while something is done. */
  async watch(work: Promise<unknown>): Promise<Picture[]> {
    const pictures = [this.read()];
    let isDone = false;
    const done = work.finally(() => {
      isDone = true;
    });
    while (!isDone) {
      const picture = this.read();
      if (!Buffer.from(picture.points.buffer).equals(Buffer.from(pictures.at(-1)!.points.buffer)))
        pictures.push(picture);
      await wait(4);
    }
    await done;
    return pictures;
  }

  close() {
    closeSync(this.file);
    this.server.kill();
    rmSync(this.folder, { recursive: true, force: true });
  }
}
