import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const FIRST_COLOR = 'rgb(17, 17, 24)';

/**
 * The background of a window before its page has loaded. It has the colour of the last page, so that a start does not
 * flash.
 */
export class Backdrop {
  private readonly file: string;
  private css: string;

  constructor(profileFolder: string) {
    this.file = join(profileFolder, 'Backdrop');
    this.css = readColor(this.file) ?? FIRST_COLOR;
  }

  get document(): string {
    return `<title>Tamberlyn</title><body style="background:${this.css}">`;
  }

  get color() {
    const [r = 0, g = 0, b = 0] = this.css.match(/\d+/g)!.map(Number);
    return { r, g, b, a: 1 };
  }

  get isDark() {
    const { r, g, b } = this.color;
    return r + g + b < 3 * 128;
  }

  /** A page's computed colour. A page that is dying may answer with an empty text, which is ignored. */
  remember(color: string) {
    if (!isColor(color) || color === this.css) return;
    this.css = color;
    try {
      writeFileSync(this.file, color);
    } catch {
      // The next start then begins in another colour. That is no reason to stop the program from closing.
    }
  }
}

const isColor = (text: string) => /^rgb\(\d+, \d+, \d+\)$/.test(text);

function readColor(file: string): string | null {
  try {
    const color = readFileSync(file, 'utf8');
    return isColor(color) ? color : null;
  } catch {
    return null;
  }
}
