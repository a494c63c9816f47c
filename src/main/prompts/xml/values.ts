import { TemplateObject, type TemplateValue } from '#shared/prompts/language/values';
import { nestXmlElements, xmlTagNameFromKey } from './elements';
import { isWellFormedXml } from './well-formed';

/** Converts any value to XML. The members of a record and the items of a list become child elements. */
function valueToXml(value: unknown, key: string | null, path = new Set<object>()): string {
  if (value === null || value === undefined || typeof value === 'function') return '';
  const tag = xmlTagNameFromKey(key, 'item');
  if (value instanceof Date) return `<${tag}>${value.toISOString()}</${tag}>`;
  if (typeof value !== 'object') return `<${tag}>${value}</${tag}>`;
  // A value may contain itself.
  if (path.has(value)) return `<${tag}/>`;
  path.add(value);
  const parts = Array.isArray(value)
    ? value.map((item) => valueToXml(item, 'item', path))
    : Object.entries(value).map(([name, member]) => valueToXml(member, name, path));
  path.delete(value);
  return nestXmlElements(
    tag,
    parts.filter((part) => part.trim()),
  );
}

/** The template function `asXml`. A value with a text form of its own, such as a scene, keeps that text. */
export async function asXml(value: TemplateValue, root: string | null = 'data'): Promise<string> {
  const data = await toData(value);
  if (typeof data === 'string' && isWellFormedXml(data)) return data;
  return valueToXml(data, root);
}

type Copies = Map<object, unknown>;

async function toData(value: TemplateValue, copies: Copies = new Map()): Promise<unknown> {
  const ready = await value;
  if (ready instanceof TemplateObject) return ready.text();
  if (typeof ready !== 'object' || ready === null) return ready;
  if (copies.has(ready)) return copies.get(ready);
  if (Array.isArray(ready)) {
    const items: unknown[] = [];
    copies.set(ready, items);
    for (const item of ready) items.push(await toData(item, copies));
    return items;
  }
  const members: [string, unknown][] = [];
  const record = {};
  copies.set(ready, record);
  for (const [name, member] of Object.entries(ready)) members.push([name, await toData(member, copies)]);
  return Object.assign(record, Object.fromEntries(members));
}
