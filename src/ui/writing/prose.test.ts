/*
 * Checks the path from a model's raw text to document nodes. `proseReader` covers paragraphs,
 * quotation marks, dividers and headings, `readEmphasis` the asterisks within one line, and
 * `withoutOpenPhrase` the part of a growing text that can be shown already. The settings are
 * changed once at the top and shared by the tests of `proseReader`.
 */
import { expect, test } from 'vitest';
import { docToPlainText } from '#shared/documents/index';
import { resolveNovelSpellcheckSettings } from '../textcheck/spellcheck-settings';
import { readEmphasis, withoutOpenPhrase } from './emphasis';
import { proseReader } from './prose';

const settings = resolveNovelSpellcheckSettings(null);
settings.quoteStyle = 'angular';
// The reader asks for the typography of `aiGeneratedProse`, so the quotation marks in the cases
// below depend on this switch.
settings.autocorrect.quotes.aiGeneratedProse = true;

// Without a source, every line becomes a paragraph and extra blank lines add none. The source in
// the last case has a line break between two letters or signs, so single breaks stay within a
// paragraph.
test.each([
  ['One.\n\nTwo.', '', ['One.', 'Two.']],
  ['One.\nTwo.\r\n\r\n\r\n Three. ', '', ['One.', 'Two.', 'Three.']],
  ['"Come," she said.', '', ['«Come,» she said.']],
  [
    'Roses fade,\nviolets too.\n\nYours, Ann',
    'Red roses,\nblue violets.',
    ['Roses fade,\nviolets too.', 'Yours, Ann'],
  ],
])('%j is read as paragraphs', (text, source, paragraphs) => {
  const blocks = proseReader(settings, source)(text);
  expect(blocks.map((block) => docToPlainText({ type: 'doc', content: [block] }))).toEqual(paragraphs);
});

test.each([
  // Only the opening sign has arrived.
  ['She was **very', ['paragraph: She was **very']],
  [
    'She was **very** sure, "*almost*".',
    ['paragraph: She was ', 'bold very', ' sure, «', 'italic almost', '».'],
  ],
  [
    '#### Two\n---\n- Yes.\n***',
    ['heading: Two', 'paragraph: * * *', 'paragraph: - Yes.', 'paragraph: * * *'],
  ],
])('a scene shows the Markdown of a model as formatting: %j', (text, expected) => {
  // The block type stands before the first text node only, and just the first mark of a node is
  // named.
  const shown = proseReader(settings)(text).flatMap(({ type, content = [] }) =>
    content.map(
      (node, index) =>
        `${index ? '' : `${type}: `}${node.marks ? `${node.marks[0]!.type} ` : ''}${node.text}`,
    ),
  );
  expect(shown).toEqual(expected);
});

// An asterisk in the source turns off all reading of Markdown for the answer, dividers and
// headings included.
test('signs that the writer uses in a passage stay as they are', () => {
  expect(proseReader(settings, 'He typed *help*.')('He wrote *help*.')).toEqual([
    { type: 'paragraph', content: [{ type: 'text', text: 'He wrote *help*.' }] },
  ]);
});

// Marks add up as bits. In "***No** more*" the sum goes from 3 (both) to 1 (italic) and then to 0.
// An asterisk between spaces or after a backslash stays a letter.
test.each([
  ['What the f***? You b*stard, f*** **you**.', 'What the f***? You b*stard, f*** [bold you].'],
  [
    '*You b*stard.* *Not **now**, b*tch*',
    '[italic You b*stard.] [italic Not ][italic bold now][italic , b*tch]',
  ],
  ['*What the f***?* "F**k." *No*', '[italic What the f***?] "F**k." [italic No]'],
  [
    '*No sh*t.* *F*ck that sh*t!* *Sh*t*, un*true*.',
    '[italic No sh*t.] [italic F*ck that sh*t!] [italic Sh*t], un[italic true].',
  ],
  ['**Are you f***ing kidding, b*tch?**', '[bold Are you f***ing kidding, b*tch?]'],
  [
    'abso*lutely* un*believ*able, *im*possible “*lie*”',
    'abso[italic lutely] un[italic believ]able, [italic im]possible “[italic lie]”',
  ],
  ['***Run***, *it was **him***', '[italic bold Run], [italic it was ][italic bold him]'],
  ['***No** more*', '[italic bold No][italic  more]'],
  ['*not the *end* of it*', '[italic not the ]end[italic  of it]'],
  ['2 * 3 * 4, \\*so\\*', '2 * 3 * 4, \\*so\\*'],
  ['他說*很好，走吧*就走了，**真的**走了。', '他說[italic 很好，走吧]就走了，[bold 真的]走了。'],
  ['**安娜**爱上了**汤姆**。', '[bold 安娜]爱上了[bold 汤姆]。'],
  ['コーヒー*だけ、です*と、*彼女*は。', 'コーヒー[italic だけ、です]と、[italic 彼女]は。'],
  ['그는 *정말 그래*라고 했다.', '그는 [italic 정말 그래]라고 했다.'],
])('in %j, only phrases are emphasized', (line, read) => {
  const nodes = readEmphasis(line).map(({ text, marks }) =>
    marks ? `[${marks.map(({ type }) => type).join(' ')} ${text}]` : text,
  );
  expect(nodes.join('')).toBe(read);
});

// Only the last line can be held back. Asterisks at its very end count as an opening unless a
// letter precedes them, so "She was **" is cut but "f**" is kept.
test.each([
  ['She was **', 'She was '],
  ['She was **very', 'She was '],
  ['"*almost*', '"*almost*'],
  ['No. *What the f***?', 'No. '],
  ['No. What the f**', 'No. What the f**'],
  ['She was **very*', 'She was '],
  ['She was **very** sure', 'She was **very** sure'],
  ['Two * three', 'Two * three'],
  ['- a *boat*\n* a rope', '- a *boat*\n* a rope'],
])('of %j, a growing text shows %j', (written, shown) => {
  expect(withoutOpenPhrase(written)).toBe(shown);
});
