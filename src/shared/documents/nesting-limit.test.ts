/*
 * Parses JSON that is nested far beyond the limit and checks that it comes back shallow, with the
 * words of its documents kept. The input is put together as text by repeating strings, so nothing
 * has to build the nesting recursively. The results then go through the depth check, the schema or
 * the plain text reader.
 */
import { expect, test } from 'vitest';
import { editorSchemas } from './editor-schema';
import { docToPlainText, isTooDeep, parseEditorDocument, refuseTooDeep } from './index';
import { parseJson } from './nesting-limit';

const words = (text: string) => `{"type":"paragraph","content":[{"type":"text","text":"${text}"}]}`;
/**
 * Each block adds two levels, its object and its content array: 500 quotes make 1000, against a
 * limit of 250.
 */
const inside = (type: string, count: number, content: string, attrs = {}) =>
  `{"type":"${type}","attrs":${JSON.stringify(attrs)},"content":[`.repeat(count) +
  content +
  ']}'.repeat(count);
const doc = (...blocks: string[]) => `{"type":"doc","content":[${blocks.join()}]}`;

test.each([500, 2000, 100_000])('a text inside %i quotes can be read and keeps all its words', (depth) => {
  // Flattening drops the quotes but must keep this section around its paragraph, or the reading
  // without hidden sections would contain the secret.
  const secret = inside('collapsible', 1, inside('blockquote', depth, words('secret')), { hideFromAi: true });
  const list = inside('bulletList', 1, inside('listItem', 1, words('item')));
  const read = parseEditorDocument(
    doc(list, inside('blockquote', depth, `${words('one')},${secret}`), words('two')),
  )!;

  expect(isTooDeep(read)).toBe(false);
  editorSchemas.scene.nodeFromJSON(read).check();
  expect(docToPlainText(read)).toBe('item\n\none\n\nsecret\n\ntwo');
  expect(docToPlainText(read, { excludeAiHiddenSections: true })).toBe('item\n\none\n\ntwo');
  expect(read.content![0], 'what is beside it stays as it is').toEqual(JSON.parse(list));
});

test('a record keeps the documents in it, but no other values that are nested endlessly', () => {
  // The settings shrink to 19 arrays around null, because what is still too deep twenty levels
  // below the record is dropped.
  const record = `{"scene":{"content":${doc(inside('blockquote', 2000, words('one')))}},"settings":${'['.repeat(2000)}${']'.repeat(2000)}}`;
  const read = parseJson(record) as { scene: { content: object } };
  expect(read.scene.content).toEqual(JSON.parse(doc(words('one'))));
  expect(isTooDeep(read)).toBe(false);
  expect(() => refuseTooDeep(JSON.parse(record))).toThrow('nested too deeply');
});

test('a stored text keeps its words when something in it is no node', () => {
  const read = parseEditorDocument(
    `{"type":"doc","content":[null,5,${words('one')},{"type":"paragraph","content":[null]},{"type":"paragraph","content":"x"}]}`,
  )!;
  // The schema throws on a child that is null and on content that is no array.
  expect(editorSchemas.scene.nodeFromJSON(read).textContent).toBe('one');
});
