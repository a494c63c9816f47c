import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, fstatSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';

/** A picture of the screen, reduced to one point per square of a few pixels. */
interface Picture {
  at: number;
  points: Uint32Array;
}

const SQUARE = 4;
/** The time without a change after which the screen counts as complete, in milliseconds. */
const STILLNESS = 1000;

/** A virtual screen whose content can be read from a file. */
export class Screen {
  private readonly buffer: Buffer;

  /** Opens a virtual screen. Returns null if the machine has no server for them. */
  static async open(width: number, height: number): Promise<Screen | null> {
    const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-screen-'));
    const args = ['-displayfd', '3', '-screen', '0', `${width}x${height}x24`, '-fbdir', folder];
    const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
    const number = await new Promise<string | null>((resolve) => {
      server.once('error', () => resolve(null));
      server.once('exit', () => resolve(null));
      (server.stdio[3] as Readable).once('data', (text) => resolve(String(text).trim()));
    });
    if (number !== null) return new Screen(`:${number}`, server, folder);
    rmSync(folder, { recursive: true, force: true });
    return null;
  }

  private constructor(
    readonly display: string,
    private readonly server: ChildProcess,
    private readonly folder: string,
    private readonly file = openSync(join(folder, 'Xvfb_screen0'), 'r'),
  ) {
    this.buffer = Buffer.alloc(fstatSync(file).size);
  }

  /** Records every change of the screen until `pageReady` has resolved and nothing changes any more. */
  async watch(pageReady: Promise<unknown>): Promise<Picture[]> {
    const pictures = [this.read()];
    let since = Number.POSITIVE_INFINITY;
    pageReady.finally(() => {
      since = Date.now();
    });
    while (Date.now() - Math.max(since, pictures.at(-1)!.at) < STILLNESS) {
      await wait(4);
      const picture = this.read();
      if (picture.points.some((point, index) => point !== pictures.at(-1)!.points[index]))
        pictures.push(picture);
    }
    return pictures;
  }

  close() {
    closeSync(this.file);
    this.server.kill();
    rmSync(this.folder, { recursive: true, force: true });
  }

  private read(): Picture {
    const at = Date.now();
    readSync(this.file, this.buffer, 0, this.buffer.length, 0);
    // The file is a window dump (XWD). Its header contains its own length and that of the colour table that follows.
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
}

/** The most frequent colour of a picture. */
function backgroundOf({ points }: Picture): number {
  const counts = new Map<number, number>();
  for (const point of points) counts.set(point, (counts.get(point) ?? 0) + 1);
  return [...counts].reduce((most, next) => (next[1] > most[1] ? next : most))[0];
}

/** The points that identify a picture. They differ from its background and from another picture. */
function marksOf(picture: Picture, other: Picture): number[] {
  const background = backgroundOf(picture);
  const { points } = picture;
  return [...points.keys()].filter(
    (at) => !areAlike(points[at], background) && !areAlike(points[at], other.points[at]),
  );
}

const areAlike = (one = 0, other = 0) =>
  [0, 8, 16].every((shift) => Math.abs(((one >> shift) & 255) - ((other >> shift) & 255)) < 50);

/** The time when the last picture first appeared, and how long neither it nor the first picture was visible. */
export function measureTransition(pictures: Picture[]): { shown: number; between: number } {
  const [first, last] = [pictures[0]!, pictures.at(-1)!];
  const marks = marksOf(last, first);
  const showsLast = ({ points }: Picture) =>
    marks.filter((at) => areAlike(points[at], last.points[at])).length >= 0.9 * marks.length;
  const shown = pictures.find(showsLast)!.at;
  // A pressed card fades. The first picture is gone when most of its points have the colour of the background.
  const background = backgroundOf(first);
  const firstMarks = marksOf(first, last);
  const isGone = ({ points }: Picture) =>
    firstMarks.filter((at) => areAlike(points[at], background)).length > firstMarks.length / 2;
  const disappeared = pictures.find(isGone)?.at ?? shown;
  return { shown, between: Math.max(0, shown - disappeared) };
}
