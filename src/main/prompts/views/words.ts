import { parseElementAttributes } from '../xml/index';

/** Adds the subtitle to a title, unless it is already part of it. */
export function withSubtitle(title: string, subtitle = ''): string {
  const added = subtitle.trim();
  return added && removeAll(title, added) === title ? `${title}: ${added}` : title;
}

/**
 * Removes every occurrence of a part (Knuth-Morris-Pratt). It is linear in the length of the text; JavaScript's own
 * search can take hours when a template passes two long texts that almost match.
 */
export function removeAll(text: string, part: string): string {
  if (!part) return text;
  /** The failure table: for each matched length, the longest fallback match that ends at the same place. */
  const fallback = new Uint32Array(part.length + 1);
  const extendMatch = (matched: number, letter: number) => {
    while (matched && part.charCodeAt(matched) !== letter) matched = fallback[matched]!;
    return part.charCodeAt(matched) === letter ? matched + 1 : 0;
  };
  for (let at = 1; at < part.length; at++) fallback[at + 1] = extendMatch(fallback[at]!, part.charCodeAt(at));

  let result = '';
  let start = 0;
  for (let at = 0, matched = 0; at < text.length; at++) {
    matched = extendMatch(matched, text.charCodeAt(at));
    if (matched < part.length) continue;
    result += text.slice(start, at + 1 - matched);
    start = at + 1;
    matched = 0;
  }
  return result + text.slice(start);
}

export const firstWords = (text: string, count: unknown) => someWords(text, count, 'first');
export const lastWords = (text: string, count: unknown) => someWords(text, count, 'last');

type End = 'first' | 'last';

/** The first or last words of a text. For a scene element these are the words of its content, below its title. */
function someWords(text: string, requestedCount: unknown, end: End): string {
  const count = Math.trunc(Number(requestedCount));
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

/**
 * Takes words from one end, and reads no more of the text than necessary: it may be a whole novel. Paragraph breaks are
 * kept.
 */
function take(text: string, count: number, end: End): string {
  // A word with its space seldom has more than 16 characters. If the part is too short, twice as much is read.
  for (let length = count * 16; ; length *= 2) {
    const part = end === 'first' ? text.slice(0, length) : text.slice(-length);
    const words = part.match(/\S+\s*/g) ?? [];
    // The word at the cut may be incomplete, so one more word than needed must fit.
    if (words.length <= count && length < text.length) continue;
    const selected = end === 'first' ? words.slice(0, count) : words.slice(-count);
    return selected
      .map((word) => word.trimEnd() + (/\n\s*\n/.test(word) ? '\n\n' : ' '))
      .join('')
      .trimEnd();
  }
}
