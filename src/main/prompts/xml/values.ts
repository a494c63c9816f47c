import { TemplateObject, type TemplateValue } from '#shared/prompts/language/values';
import { nestXmlElements, xmlTagNameFromKey } from './elements';
import { isWellFormedXml } from './well-formed';

/** The template function `asXml`. A value with a text form of its own, such as a scene, keeps that text. */
export async function asXml(value: TemplateValue, root: string | null = 'data'): Promise<string> {
  const data = await readValue(value);
  return typeof data === 'string' && isWellFormedXml(data) ? data : valueToXml(data, root);
}

async function readValue(value: TemplateValue) {
  const ready = await value;
  return ready instanceof TemplateObject ? ready.text() : ready;
}

/** Converts any value to XML. The members of a record and the items of a list become child elements. */
async function valueToXml(
  value: TemplateValue,
  key: string | null,
  parents: readonly object[] = [],
): Promise<string> {
  const data = await readValue(value);
  if (data === null || data === undefined) return '';
  const tag = xmlTagNameFromKey(key, 'item');
  if (typeof data !== 'object') return `<${tag}>${data}</${tag}>`;
  // A value that contains itself has no end.
  if (parents.includes(data)) return `<${tag}/>`;
  const path = [...parents, data];
  const members = Array.isArray(data) ? data.map((item) => ['item', item] as const) : Object.entries(data);
  const children: string[] = [];
  for (const [name, member] of members) children.push(await valueToXml(member, name, path));
  return nestXmlElements(
    tag,
    children.filter((child) => child.trim()),
  );
}
