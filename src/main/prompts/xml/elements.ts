import { toCamelCase } from '#shared/prompts/input-keys';

// Models read this XML, not a parser: attributes are escaped, the content of elements is not. Templates may pass texts
// of any length, so every function is linear.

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

/** Indents all lines but blank ones. */
export function indentXmlLines(text: string): string {
  return text
    .split('\n')
    .map((line) => (line.trim() ? `  ${line}` : line))
    .join('\n');
}

/** Wraps content in an element. Content of several lines is indented on lines of its own. */
export function wrapXmlElement(tag: string, content: string): string {
  return content.includes('\n')
    ? `<${tag}>\n${indentXmlLines(content)}\n</${tag}>`
    : `<${tag}>${content}</${tag}>`;
}

/** An element with child elements, each on its own lines. */
export function nestXmlElements(
  tag: string,
  children: readonly string[],
  attributes: readonly string[] = [],
) {
  const openingTag = [tag, ...attributes].join(' ');
  if (!children.length) return `<${openingTag}/>`;
  return `<${openingTag}>\n${children.map(indentXmlLines).join('\n')}\n</${tag}>`;
}

export function xmlAttribute(name: string, value: unknown): string {
  return `${name}="${escapeXml(value)}"`;
}

/** The attributes of the element at the start of a text, by their lower-case names. */
export function parseElementAttributes(text: string, tag: string): Map<string, string> | undefined {
  const element = text.trimStart();
  if (!new RegExp(`^<${tag}\\b`, 'i').test(element)) return;
  const end = element.indexOf('>');
  if (end < 0) return;
  const pairs = element
    .slice(tag.length + 1, end)
    .matchAll(/(?<![\w:-])([A-Za-z_][\w:-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  return new Map(
    Array.from(pairs, ([, name, quoted, single]) => [name!.toLowerCase(), unescapeXml(quoted ?? single!)]),
  );
}

/**
 * Converts a key such as "eye color" to a tag name, `eyeColor`. A tag cannot begin with a digit, so the fallback is put
 * before it.
 */
export function xmlTagNameFromKey(key: string | null | undefined, fallback: string): string {
  const words = key
    ?.replace(/[^\w\s-]/g, ' ')
    .trim()
    .replace(/\s+/g, ' ');
  const name = toCamelCase(words);
  if (!name) return fallback;
  return /^[A-Za-z_]/.test(name) ? name : fallback + name;
}
