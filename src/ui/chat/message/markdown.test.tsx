/*
 * Checks the Markdown helpers by rendering to static HTML and comparing strings. `draw` builds its
 * own small pipeline from the plugins under test, whereas the tests on repetition and quote depth
 * go through `drawText`. Splitting and search marks are judged against the output of the same text
 * without them.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { expect, test } from 'vitest';
import { drawText } from './ChatMessageMarkdown';
import { splitMarkdown } from './markdown-blocks';
import { drawMarks, keepLineBreaks, linkRemoteImages } from './markdown-plugins';

/**
 * Extra plugins run after `linkRemoteImages`, on the HTML tree. Each must be a function that
 * returns the transformer, hence the arrow around `drawMarks(marks)` below.
 */
const draw = (text: string, ...plugins: (() => ReturnType<typeof drawMarks>)[]) =>
  renderToStaticMarkup(
    <Markdown remarkPlugins={[remarkGfm, keepLineBreaks]} rehypePlugins={[linkRemoteImages, ...plugins]}>
      {text}
    </Markdown>,
  );

test.each([
  ['paragraphs and headings', 'One\n\nTwo\n\n# Three\n\nFour', 4],
  ['a list whose items stand apart', '1. one\n\n2. two\n\n   more of it\n\nThen', 2],
  ['code with empty lines', 'Look:\n\n```js\na\n\nb\n```\n\nThen', 3],
  ['a fence around a fence', '````\n```\n\na\n\n```\n\nb\n````\n\nThen', 2],
  ['code in a list', '- one\n\n  ```\n  a\n\nb\n  ```\n\nThen', 1],
  ['a line that only looks like a fence', '```a``` b\n\nOne\n\nTwo', 3],
  ['a reference to an address at the end', 'See [this].\n\nThen\n\n[this]: https://example.org', 1],
  ['a table', '| a | b |\n| - | - |\n| 1 | 2 |\n\nThen', 2],
  ['a text that breaks off', 'One\n\n```\ncode\n\nmore', 2],
])('%s is rendered the same when it is split', (_, text, count) => {
  const parts = splitMarkdown(text);
  // Without the count, a splitter that returned the whole text as one block would pass the other
  // two checks.
  expect(parts).toHaveLength(count);
  expect(parts.join('\n')).toBe(text);
  expect(parts.map((part) => draw(part)).join('\n')).toBe(draw(text));
});

test('search marks can cross formatting and do not change the text', () => {
  const text = 'The **fer**ry, <b> & `code`\n\n| a | b |\n| - | - |\n| ferry | 2 |';
  const plain = draw(text).replace(/<[^>]+>/g, '');
  // Offsets count visible characters, without Markdown signs. "ferry" is at 4 to 9 in the
  // paragraph. The second match is at 24 to 29: 21 characters of paragraph, one line break, then
  // "ab" from the header cells.
  const marks = [
    { id: 'first', from: 4, to: 9, isActive: true },
    {
      id: 'second',
      from: 'The ferry, <b> & code\nabferry'.length - 5,
      to: 'The ferry, <b> & code\nabferry'.length,
      isActive: false,
    },
  ];
  const marked = draw(text, () => drawMarks(marks));
  expect(marked.replace(/<[^>]+>/g, '')).toBe(plain);
  // Relies on the id attribute being written before the active one.
  const found = [...marked.matchAll(/<mark [^>]*match-id="(\w+)"[^>]*active="(\w+)">([^<]*)/g)];
  // The first match gives two marks because "fer" is inside the bold element and "ry" is outside
  // it.
  expect(found.map(([, ...parts]) => parts)).toEqual([
    ['first', 'true', 'fer'],
    ['first', 'true', 'ry'],
    ['second', 'false', 'ferry'],
  ]);
});

test('a remote image becomes a link, so that nothing is loaded', () => {
  expect(draw('![The pier](https://example.org/a.png)')).toBe(
    '<p><a href="https://example.org/a.png">The pier</a></p>',
  );
});

test.each([
  ['lists', '- '],
  ['numbers', '1. '],
  ['quotes', '>'],
  ['quotes apart', '> '],
  ['stars', '*'],
  ['footnotes', '[^1]: '],
  ['links', '[a]('],
  ['pictures in pictures', '!['],
])('a reply that repeats %s without end is rendered fast, with all its characters', (_, marker) => {
  // 4000 repeats are far beyond the 50 nested markers or 300 equal pieces that `isRepetitive`
  // looks for.
  const text = `The ferry\nleaves. ${marker}\n${marker.repeat(4000)}`;
  const started = performance.now();
  const drawn = renderToStaticMarkup(drawText(text));
  expect(performance.now() - started).toBeLessThan(3000);
  // Whitespace is ignored on both sides. Of the characters used here, only `>` is escaped in HTML,
  // so it alone is turned back.
  expect(drawn.replace(/<[^>]+>|\s/g, '').replaceAll('&gt;', '>')).toBe(text.replace(/\s/g, ''));
});

test('quotes of a reasonable depth are rendered as quotes', () => {
  // 40 levels stay below the limit of 50, so the text must still be parsed as Markdown.
  const html = renderToStaticMarkup(drawText(`${'> '.repeat(40)}deep`));
  expect(html.match(/<blockquote>/g)).toHaveLength(40);
});
