/** Sections whose content is skipped, with their start and end. */
const SKIPPED = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
] as const;

const NAME = /[A-Za-z_][\w.:-]*/y;

/** Whether a text consists of closed elements. Attributes are not checked. */
export function isWellFormedXml(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const text = value.trim();
  if (!text.startsWith('<')) return false;
  const open: string[] = [];
  let tagStart = 0;
  while (tagStart >= 0) {
    const skipped = SKIPPED.find(([start]) => text.startsWith(start, tagStart));
    const end = skipped
      ? text.indexOf(skipped[1], tagStart + skipped[0].length)
      : endOfTag(text, tagStart + 1);
    if (end < 0) return false;
    // A declaration such as `<!DOCTYPE html>` opens no element.
    const isElement = !skipped && text[tagStart + 1] !== '!';
    if (isElement && !followTag(text.slice(tagStart + 1, end).trim(), open)) return false;
    tagStart = text.indexOf('<', end + (skipped?.[1].length ?? 1));
  }
  return !open.length;
}

/** Updates the list of open elements. False when the tag has no name, or closes an element that is not open. */
function followTag(tag: string, open: string[]): boolean {
  NAME.lastIndex = /^\/*\s*/.exec(tag)![0].length;
  const name = NAME.exec(tag)?.[0];
  if (!name) return false;
  if (tag.startsWith('/')) return open.pop() === name;
  if (!tag.endsWith('/')) open.push(name);
  return true;
}

function endOfTag(text: string, from: number): number {
  let quote = '';
  for (let at = from; at < text.length; at++) {
    const character = text[at]!;
    if (quote) {
      if (character === quote) quote = '';
    } else if (character === '"' || character === "'") quote = character;
    else if (character === '>') return at;
  }
  return -1;
}
