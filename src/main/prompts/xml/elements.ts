import { toCamelCase } from '#shared/prompts/input-keys';

// A model reads these texts, no XML parser does: attributes are escaped, what stands in an element is not.
// Templates hand texts of any length to them, so each looks at every character once.

const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '"': '&quot;',
  "'": '&apos;',
  '<': '&lt;',
  '>': '&gt;',
};
const CHARACTERS = Object.fromEntries(Object.entries(ESCAPES).map((pair) => pair.toReversed()));

export function escapeXml(value: unknown): string {
  return String(value ?? '').replace(/[&"'<>]/g, (character) => ESCAPES[character]!);
}

export function unescapeXml(text: string): string {
  return text.replace(/&(?:amp|quot|apos|lt|gt);/g, (escaped) => CHARACTERS[escaped]!);
}

/** One step deeper. Blank lines stay as they are. */
export function indentXmlLines(text: string): string {
  return text
    .split('\n')
    .map((line) => (line.trim() ? `  ${line}` : line))
    .join('\n');
}

/** A short content stands between its tags; several lines stand below the first, indented. */
export function wrapXmlElement(tag: string, content: string): string {
  return content.includes('\n')
    ? `<${tag}>\n${indentXmlLines(content)}\n</${tag}>`
    : `<${tag}>${content}</${tag}>`;
}

/** An element of elements, each on lines of its own. */
export function nestXmlElements(
  tag: string,
  children: readonly string[],
  attributes: readonly string[] = [],
) {
  const opening = [tag, ...attributes].join(' ');
  if (!children.length) return `<${opening}/>`;
  return `<${opening}>\n${children.map(indentXmlLines).join('\n')}\n</${tag}>`;
}

export function xmlAttribute(name: string, value: unknown): string {
  return `${name}="${escapeXml(value)}"`;
}

/** The attributes of the element with which the text begins, by their names in small letters. */
export function parseElementAttributes(text: string, tag: string): Map<string, string> | undefined {
  const element = text.trimStart();
  const opening = element.slice(0, tag.length + 2);
  if (opening.slice(0, -1).toLowerCase() !== `<${tag.toLowerCase()}` || /\w$/.test(opening)) return;
  const end = element.indexOf('>');
  if (end < 0) return;
  const pairs = element
    .slice(tag.length + 1, end)
    .matchAll(/(?<![\w:-])([A-Za-z_][\w:-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  return new Map(
    Array.from(pairs, ([, name, quoted, single]) => [name!.toLowerCase(), unescapeXml(quoted ?? single!)]),
  );
}

/** "eye color" becomes `eyeColor`. A tag cannot begin with a digit, so the fallback then stands before it. */
export function xmlTagNameFromKey(key: string | null | undefined, fallback: string): string {
  const words = key
    ?.replace(/[^\w\s-]/g, ' ')
    .trim()
    .replace(/\s+/g, ' ');
  const name = toCamelCase(words);
  if (!name) return fallback;
  return /^[A-Za-z_]/.test(name) ? name : fallback + name;
}
