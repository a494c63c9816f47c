/*
 * Checks what becomes of stored JSON that nests far deeper than the bound: its paragraphs must
 * come out readable, in order and with hidden parts still hidden, while shallow neighbours stay
 * untouched. The JSON is put together as text by repeating strings, so the helpers themselves
 * never go down level by level.
 */
import { expect, test } from 'vitest';
import { editorSchemas } from './editor-schema';
import { docToPlainText, isTooDeep, parseEditorDocument, refuseTooDeep } from './index';
import { parseJson } from './stored';

const words = (text: string) => `{"type":"paragraph","content":[{"type":"text","text":"${text}"}]}`;
const inside = (type: string, count: number, content: string, attrs = {}) =>
  `{"type":"${type}","attrs":${JSON.stringify(attrs)},"content":[`.repeat(count) +
  content +
  ']}'.repeat(count);
const doc = (...blocks: string[]) => `{"type":"doc","content":[${blocks.join()}]}`;

test.each([500, 2000, 100_000])('a text inside %i quotes can be read, and its words all stay', (depth) => {
  const secret = inside('collapsible', 1, inside('blockquote', depth, words('secret')), { hideFromAi: true });
  const list = inside('bulletList', 1, inside('listItem', 1, words('item')));
  const read = parseEditorDocument(
    doc(list, inside('blockquote', depth, `${words('one')},${secret}`), words('two')),
  )!;

  expect(isTooDeep(read)).toBe(false);
  editorSchemas.scene.nodeFromJSON(read).check();
  expect(docToPlainText(read)).toBe('item\n\none\n\nsecret\n\ntwo');
  expect(docToPlainText(read, { excludeAiHiddenSections: true })).toBe('item\n\none\n\ntwo');
  // The list is only a few levels deep, so it keeps its item, although the quotes beside it are
  // dissolved into paragraphs.
  expect(read.content![0], 'what is beside it stays as it is').toEqual(JSON.parse(list));
});

test('a record is read with the texts in it; what else nests endlessly is left out', () => {
  const record = `{"scene":{"content":${doc(inside('blockquote', 2000, words('one')))}},"settings":${'['.repeat(2000)}${']'.repeat(2000)}}`;
  const read = parseJson(record) as { scene: { content: object } };
  expect(read.scene.content).toEqual(JSON.parse(doc(words('one'))));
  expect(isTooDeep(read)).toBe(false);
  // JSON.parse alone keeps all the levels, and those are refused; parseJson above has already cut
  // them off.
  expect(() => refuseTooDeep(JSON.parse(record))).toThrow('nested too deeply');
});
