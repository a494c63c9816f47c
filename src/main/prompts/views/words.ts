import { parseElementAttributes } from '../xml/index';

/** A title that holds its subtitle already stays as it is. */
export function withSubtitle(title: string, subtitle = ''): string {
  const added = subtitle.trim();
  return added && withoutEvery(title, added) === title ? `${title}: ${added}` : title;
}

/**
 * The text without every place where the part stands. It looks at each letter once: the searches of JavaScript take
 * hours when a template hands them two long texts that nearly agree.
 */
export function withoutEvery(text: string, part: string): string {
  if (!part) return text;
  /** For as much of the part as was found: how much of its beginning stands at the end of that. */
  const shorter = new Uint32Array(part.length + 1);
  const foundWith = (found: number, letter: number) => {
    while (found && part.charCodeAt(found) !== letter) found = shorter[found]!;
    return part.charCodeAt(found) === letter ? found + 1 : 0;
  };
  for (let at = 1; at < part.length; at++) shorter[at + 1] = foundWith(shorter[at]!, part.charCodeAt(at));

  let left = '';
  let start = 0;
  for (let at = 0, found = 0; at < text.length; at++) {
    found = foundWith(found, text.charCodeAt(at));
    if (found < part.length) continue;
    left += text.slice(start, at + 1 - found);
    start = at + 1;
    found = 0;
  }
  return left + text.slice(start);
}

export const firstWords = (text: string, count: unknown) => someWords(text, count, 'first');
export const lastWords = (text: string, count: unknown) => someWords(text, count, 'last');

type End = 'first' | 'last';

/** Of a scene's element the words of its text, below its title. */
function someWords(text: string, wanted: unknown, end: End): string {
  const count = Math.trunc(Number(wanted));
  if (!Number.isFinite(count) || count < 1) return '';
  const scene = findScene(text);
  if (!scene) return take(text, count, end);
  const words = take(scene.text, count, end);
  return `# ${scene.title}\n${words}`;
}

function findScene(text: string): { title: string; text: string } | undefined {
  const start = text.indexOf('<scene');
  const element = start < 0 ? '' : text.slice(start);
  const attributes = parseElementAttributes(element, 'scene');
  const title = attributes?.get('title');
  if (title === undefined) return undefined;
  const open = element.indexOf('>');
  const isEmpty = element[open - 1] === '/';
  const close = isEmpty ? open + 1 : element.indexOf('</scene>');
  if (close < 0) return undefined;
  return { title: withSubtitle(title, attributes?.get('subtitle')), text: element.slice(open + 1, close) };
}

/** Looks at no more of the text than it has to: it may be a whole novel. Its paragraphs stay apart. */
function take(text: string, count: number, end: End): string {
  for (let length = count * 16; ; length *= 2) {
    const part = end === 'first' ? text.slice(0, length) : text.slice(-length);
    const words = part.match(/\S+\s*/g) ?? [];
    // A word at the cut may be half a word.
    if (words.length <= count && length < text.length) continue;
    const taken = end === 'first' ? words.slice(0, count) : words.slice(-count);
    return taken
      .map((word) => word.trimEnd() + (/\n\s*\n/.test(word) ? '\n\n' : ' '))
      .join('')
      .trimEnd();
  }
}
