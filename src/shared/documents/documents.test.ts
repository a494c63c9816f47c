/*
 * Checks the conversions between stored text, editor documents, plain text and Markdown. Small
 * builders write the node trees, and tables of cases compare these trees or strings with what the
 * functions return. The Markdown reader and writer are tested apart and then together, where a
 * text must survive both. Long repeated input checks that the readers come to an end, not what
 * they return in detail.
 */
import { describe, expect, test } from 'vitest';
import {
  countWords,
  type DocumentNode,
  docToMarkdown,
  docToPlainText,
  lineToPlainText,
  markdownTextToDoc,
  nodeToMarkdown,
  plainTextToDoc,
  richTextToMarkdown,
  richTextToPlainText,
  toEditorDocument,
} from './index';

/**
 * Without marks, the `marks` key is left out: `toEqual` does not take an empty array for a missing
 * key.
 */
const t = (text: string, ...marks: string[]): DocumentNode =>
  marks.length ? { type: 'text', text, marks: marks.map((type) => ({ type })) } : { type: 'text', text };
/**
 * An empty node has no `content` key, for the same reason as in `t`.
 */
const node = (type: string, ...content: DocumentNode[]): DocumentNode =>
  content.length ? { type, content } : { type };
const p = (...content: (DocumentNode | string)[]) =>
  node('paragraph', ...content.map((part) => (typeof part === 'string' ? t(part) : part)));
const doc = (...content: DocumentNode[]) => ({ type: 'doc' as const, content });
const section = (attrs: Record<string, unknown>, text: string) => ({
  ...node('collapsible', p(text)),
  attrs,
});
const br = node('hardBreak');

describe('plain text of a document', () => {
  // A string is tried as JSON first: "12" parses but is no document, so nothing is left, while "
  // draft " does not parse and keeps its spaces. In the last case, null, 3 and the object without
  // a type are dropped one by one and "A" remains.
  test.each([
    ['blocks stand apart by one blank line', doc(p('A'), p(), p(), p(), p('B')), 'A\n\nB'],
    ['a final hard break is break enough', doc(p('A', br), p('B')), 'A\nB'],
    ['lists and headings lose their markers', doc(node('bulletList', node('listItem', p('A')))), 'A'],
    ['nodes unknown to it are containers', doc(node('aside', p('A'))), 'A'],
    ['text that is no JSON stays as it is', ' draft ', ' draft '],
    ['JSON that is no document is empty', '12', ''],
    ['damaged nodes are passed over', { type: 'doc', content: [null, 3, p('A'), { content: 'x' }] }, 'A'],
  ])('%s', (_, value, text) => expect(docToPlainText(value)).toBe(text));

  test('leaves out excluded parts', () => {
    const scene = doc(p('A'), node('beat', p('write on')), p('B'));
    expect(docToPlainText(scene)).toBe('A\n\nwrite on\n\nB');
    // The document is passed as JSON here, which must give the same result as the object. The beat
    // goes with everything inside it, and leaves no second gap behind.
    expect(docToPlainText(JSON.stringify(scene), { excludeNodeTypes: ['beat'] })).toBe('A\n\nB');

    const sections = doc(
      section({}, 'none'),
      section({ color: ' red ' }, 'red'),
      section({ color: 'mauve', hideFromAi: true, excludeFromWordCount: true }, 'mauve'),
    );
    // Each section holds one paragraph, so splitting at the blank lines lists the sections that
    // were kept.
    const words = (options: Parameters<typeof docToPlainText>[1]) =>
      docToPlainText(sections, options).split('\n\n');
    // The color " red " matches without its spaces, and the section without a color is left out.
    // "mauve" stays although the list does not name it, even when the list is empty.
    expect(words({ includedSectionColors: ['red'] })).toEqual(['red', 'mauve']);
    expect(words({ includedSectionColors: [] })).toEqual(['mauve']);
    expect(words({ excludeAiHiddenSections: true })).toEqual(['none', 'red']);
    expect(words({ excludeWordCountExcludedSections: true })).toEqual(['none', 'red']);
  });
});

// Several empty lines make one gap between paragraphs, and a single line break becomes a hard
// break, also at the end of the text. Markdown signs stay text here.
test.each([
  ['', [p()]],
  ['A\n\n\nB', [p('A'), p('B')]],
  ['A\r\nB\n', [p('A', br, 'B', br)]],
  ['**A**  # ', [p('**A**  # ')]],
])('plain text %j becomes paragraphs', (text, blocks) =>
  expect(plainTextToDoc(text)).toEqual(doc(...blocks)),
);

describe('light Markdown', () => {
  // Takes one array of blocks for each item: `list([a], [b])` has two items, `list([a, b])` has
  // one.
  const list = (...items: DocumentNode[][]) =>
    node('bulletList', ...items.map((blocks) => node('listItem', ...blocks)));
  const heading = (level: number, text: string) => ({ ...node('heading', t(text)), attrs: { level } });

  // Inner emphasis is read before the outer mark is added, so "italic" stands before "bold". In
  // "**a *b***", the first "**" after the start would leave "a *b" with an open asterisk, so the
  // end moves on by one. An indented "- B" is nested only if no blank line comes before it; a
  // blank line ends the item.
  test.each<[string, DocumentNode[]]>([
    ['', [p()]],
    ['>', [p('>')]],
    ['- ', [list([p()])]],
    ['## Two\nthen', [heading(2, 'Two'), p('then')]],
    ['# a', [p('# a')]],
    ['#  a', [heading(1, ' a')]],
    ['#### four', [p('#### four')]],
    ['**bold** plain *italic*', [p(t('bold', 'bold'), ' plain ', t('italic', 'italic'))]],
    ['**a *b* c**', [p(t('a ', 'bold'), t('b', 'italic', 'bold'), t(' c', 'bold'))]],
    ['**a *b*** ***c***', [p(t('a ', 'bold'), t('b', 'italic', 'bold'), ' ', t('c', 'italic', 'bold'))]],
    ['2 * 3 is six', [p('2 * 3 is six')]],
    ['*a \\* b*', [p(t('a \\* b', 'italic'))]],
    ['one\ntwo', [p('one', br, 'two')]],
    ['> A\n>\n> B\nC', [node('blockquote', p('A'), p('B')), p('C')]],
    ['- A\n  - B', [list([p('A'), list([p('B')])])]],
    ['- A\n\n  - B', [list([p('A')], [p('B')])]],
    [
      '- # Title\n- - > A',
      [list([p(), heading(1, 'Title')], [p(), list([p(), node('blockquote', p('A'))])])],
    ],
    [
      '1. A\n7. B\n- C',
      [node('orderedList', node('listItem', p('A')), node('listItem', p('B'), list([p('C')])))],
    ],
  ])('%j is read', (text, blocks) => expect(markdownTextToDoc(text)).toEqual(doc(...blocks)));

  // These texts already have the form that the writer produces, with numbers that count up from 1.
  // A list numbered 1 and 7 would come back as 1 and 2, because the reader does not keep the
  // numbers.
  test.each([
    '# One a\n\n## Two\n\n### Three\n\nA **bold** and *italic* line\nwith a break\n\n> A\n>\n> B\n\n- A\n- B',
    '1. one\n2. two\n3. three',
  ])('%j is the same after reading and writing', (text) =>
    expect(docToMarkdown(markdownTextToDoc(text))).toBe(text),
  );

  test('a text that repeats its markers thousands of times is read', () => {
    // For ">" and "- ", the nesting limit ends the recursion after 50 levels. For "\\*", each
    // later asterisk is escaped, so the first search finds no end, and `unclosed` prevents
    // thousands of further searches.
    for (const marker of ['>', '- ', '*', '\\*', '**', '#', '<p ', '<']) {
      const text = marker.repeat(50_000);
      expect(docToPlainText(markdownTextToDoc(text)).length).toBeGreaterThan(0);
      expect(richTextToPlainText(`${text}<p>end</p>`)).toBeTypeOf('string');
    }
  });

  // Level 5 is written as 3, the deepest that the reader knows. The mark "link" has no marker, and
  // empty bold text must not leave "****" behind.
  test.each<[DocumentNode, string]>([
    [{ ...node('heading', t('A')), attrs: { level: 5 } }, '### A'],
    [{ type: 'heading', attrs: { level: 2 } }, '##'],
    [node('listItem', p('A'), list([p('B')])), '1. A\n\n  - B'],
    [node('beat', p('A'), p('B')), 'A\n\nB'],
    [node('collapsible', t('A'), br, t('B'), p('C')), 'A\nB\n\nC'],
    [p(t('A', 'bold', 'link'), t('', 'bold')), '**A**'],
  ])('%j is written', (value, text) => expect(nodeToMarkdown(value)).toBe(text));

  test('sections hidden from the AI are not written', () => {
    const scene = doc(p('A'), section({ hideFromAi: true }, 'secret'));
    expect(docToMarkdown(scene, { excludeAiHiddenSections: true })).toBe('A');
  });
});

describe('stored rich text, new or old', () => {
  // Each row has the stored value, its plain text and its Markdown. The tag `<pre>` alone does not
  // turn a text into HTML, so that row stays as typed, "<" included.
  test.each([
    [null, '', ''],
    [0, '0', '0'],
    [JSON.stringify(doc(p(t('A', 'bold')))), 'A', '**A**'],
    [' plain &amp; old\r\n', 'plain & old', 'plain & old'],
    [
      '<p class="x">Tom &amp; Ann</p><P>two<br/>lines</P>',
      'Tom & Ann\n\ntwo\nlines',
      'Tom & Ann\n\ntwo\nlines',
    ],
    ['loose <b>text</b><p>then a block', 'loose text\n\nthen a block', 'loose **text**\n\nthen a block'],
    [
      '<h2>Title</h2><ul><li>a<ul><li>b</li></ul></li><li>c</ul>',
      'Title\n\na\n\nb\nc',
      '## Title\n\n- a\n\n  - b\n- c',
    ],
    ['<ol><li>a<li>b</ol><blockquote>q</blockquote>', 'a\nb\n\nq', '1. a\n2. b\n\n> q'],
    ['a < 3 <pre>c</pre>', 'a < 3 <pre>c</pre>', 'a < 3 <pre>c</pre>'],
    ['<p>a < b <span>c</span> &amp;lt;</p>', 'a  b c <', 'a  b c <'],
  ])('%j', (value, plain, markdown) => {
    expect(richTextToPlainText(value)).toBe(plain);
    expect(richTextToMarkdown(value)).toBe(markdown);
  });

  // Numbers, booleans and quoted strings are valid JSON too, but only a document is converted, its
  // paragraphs joined by a space. Unlike in rich text, tags and entities stay.
  test.each([
    ['1912', '1912'],
    ['true', 'true'],
    ['"The Weir"', '"The Weir"'],
    ['{"a":1}', '{"a":1}'],
    [' Tom &amp; <b>Ann</b>', ' Tom &amp; <b>Ann</b>'],
    [JSON.stringify(doc(p('grey'), p('green'))), 'grey green'],
  ])('the line %j is what was typed', (value, line) => expect(lineToPlainText(value)).toBe(line));

  // A pattern that starts again at each of the 200,000 spaces would take quadratic time. The
  // spaces must also come back unchanged.
  test('thousands of spaces are read quickly', { timeout: 5000 }, () => {
    const text = `Ann${' '.repeat(200_000)}rows.`;
    expect(lineToPlainText(text)).toBe(text);
  });

  test('opens in the editor as a document', () => {
    const stored = doc(p('A'));
    expect(toEditorDocument(JSON.stringify(stored))).toEqual(stored);
    expect(toEditorDocument('<p>A</p>')).toEqual(stored);
    // A missing value still gets one empty paragraph, because the editor's schema requires at
    // least one block.
    expect(toEditorDocument(undefined)).toEqual(doc(p()));
  });
});

// Japanese is counted by character without the space, so "春の 雨" gives 3, and the language code may
// be in capitals.
test.each([
  ['  one two \n three ', 'en', 3],
  ['', 'en', 0],
  ['春の 雨', 'JA', 3],
])('%j in %s counts %i', (text, language, count) => expect(countWords(text, language)).toBe(count));
