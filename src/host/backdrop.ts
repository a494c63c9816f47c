import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface PageLook {
  color: string;
  isSystemDark: boolean;
}

const FIRST_LOOK = { color: 'rgb(17, 17, 24)', isDarkChosen: false };

/**
 * The background of a window before its page has loaded. It has the colour of the last page, so that a start does not
 * flash.
 */
export class Backdrop {
  private readonly file: string;
  private look: typeof FIRST_LOOK;

  constructor(profileFolder: string) {
    this.file = join(profileFolder, 'Backdrop');
    this.look = readLook(this.file) ?? FIRST_LOOK;
  }

  /**
   * Whether the writer has chosen the dark theme. The whole browser is dark then. Otherwise it has to tell the page what the
   * system asks for.
   */
  get isDarkChosen() {
    return this.look.isDarkChosen;
  }

  get document(): string {
    return `<title>Tamberlyn</title><body style="background:${this.look.color}">`;
  }

  get color() {
    const [r, g, b] = partsOf(this.look.color);
    return { r, g, b, a: 1 };
  }

  /** Notes the look of a page. One that is dying may not answer, which is ignored. */
  remember({ color, isSystemDark }: PageLook = { color: '', isSystemDark: false }) {
    if (!isColor(color)) return;
    const [r, g, b] = partsOf(color);
    // In a dark browser, every page learns that the system is dark.
    const isDarkChosen = r + g + b < 3 * 128 && (this.isDarkChosen || !isSystemDark);
    if (color === this.look.color && isDarkChosen === this.isDarkChosen) return;
    this.look = { color, isDarkChosen };
    try {
      writeFileSync(this.file, JSON.stringify(this.look));
    } catch {
      // The next start then begins in another colour. That is no reason to stop the program from closing.
    }
  }
}

const isColor = (text: unknown) => /^rgb\(\d+, \d+, \d+\)$/.test(String(text));
const partsOf = (color: string) => color.match(/\d+/g)!.map(Number) as [number, number, number];

function readLook(file: string): typeof FIRST_LOOK | null {
  try {
    const look = JSON.parse(readFileSync(file, 'utf8'));
    return isColor(look.color) ? look : null;
  } catch {
    return null;
  }
}
