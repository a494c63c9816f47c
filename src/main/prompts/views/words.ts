import { parseElementAttributes } from '../xml/index';

/** A title that holds its subtitle already stays as it is. */
export function withSubtitle(title: string, subtitle = ''): string {
  const added = subtitle.trim();
  return added && !title.includes(added) ? `${title}: ${added}` : title;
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

/** Looks at no more of the text than it has to: it may be a whole novel. */
function take(text: string, count: number, end: End): string {
  for (let length = count * 16; ; length *= 2) {
    const part = end === 'first' ? text.slice(0, length) : text.slice(-length);
    const words = part.match(/\S+/g) ?? [];
    // A word at the cut may be half a word.
    if (words.length <= count && length < text.length) continue;
    return (end === 'first' ? words.slice(0, count) : words.slice(-count)).join(' ');
  }
}
