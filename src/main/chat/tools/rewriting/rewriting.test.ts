/*
 * Plays the model against `rewriteText`: a stored document is built from short tags, turned into
 * the text that a model reads, altered as a model might alter it, and written back. The result
 * becomes tags again and is compared as one string, so that blocks, marks and words are checked
 * together. `document` and `written` are each other's reverse and share `TAGS`. Tables of cases
 * cover plain words, the ids of paragraphs and Markdown; at the end, seeded random changes check
 * rules that have to hold whatever the text is.
 */
import { expect, test } from 'vitest';
import { requireEditorDocument } from '#shared/documents/editor-schema';
import { childNodes, type DocumentNode, richTextToMarkdown } from '#shared/documents/index';
import { proseForAi, stripAiHiddenSections } from '#shared/kept-from-ai';
import { createRandom } from '../../../../../test/support/seeded-random';
import { rewriteText } from './index';

/**
 * `document` copies these nodes, and `written` searches them to find the tag of a node again. It
 * compares `attrs` as JSON text, so the order of their keys counts. A type that has no `attrs`
 * here matches whatever attributes the node has. `part` and `secret` are both `collapsible`: only
 * their attributes tell them apart.
 */
const TAGS: Record<string, Omit<DocumentNode, 'content'>> = {
  p: { type: 'paragraph' },
  h1: { type: 'heading', attrs: { level: 1 } },
  h2: { type: 'heading', attrs: { level: 2 } },
  ul: { type: 'bulletList' },
  ol: { type: 'orderedList' },
  li: { type: 'listItem' },
  quote: { type: 'blockquote' },
  part: { type: 'collapsible', attrs: { title: 'Part', hideFromAi: false } },
  secret: { type: 'collapsible', attrs: { title: 'Secret', hideFromAi: true } },
  beat: { type: 'beat' },
  hr: { type: 'horizontalRule' },
  br: { type: 'hardBreak' },
};
/**
 * `written` does not read this table: it takes the first letter of the mark's type as the tag. So
 * a mark that is added here needs its first letter as its tag, and one that no other mark has.
 */
const MARKS: Record<string, string> = { i: 'italic', b: 'bold', u: 'underline' };

/** Builds a document from tags. */
function document(source: string): DocumentNode {
  // The blocks that are still open, outermost first. What comes next goes into the last of them.
  // The `doc` at the bottom has no tag, so with balanced tags it is never closed.
  const open: DocumentNode[] = [{ type: 'doc', content: [] }];
  // The marks in force, outermost first. A text node takes them over in this order, so the words
  // in `<b><i>very</i></b>` have bold before italic, and a result with another order of marks
  // fails its case.
  const marks: string[] = [];
  // A match is a tag or a run of text up to the next `<`. For text, `tag` is undefined, so `text`
  // has to be asked first. The name in a closing tag only tells a mark from a block: what ends is
  // the innermost one that is open. So the tags of a case must be nested correctly, as nothing
  // reports a wrong one.
  for (const [, close, tag, text] of source.matchAll(/<(\/?)(\w+)>|([^<]+)/g)) {
    const into = open.at(-1)!;
    if (text)
      into.content!.push({
        type: 'text',
        text,
        ...(marks.length && { marks: marks.map((type) => ({ type })) }),
      });
    else if (MARKS[tag!]) close ? marks.pop() : marks.push(MARKS[tag!]!);
    else if (close) open.pop();
    else {
      // Without a copy, all paragraphs would be one object with one `content`, and the ids that
      // the tests set would end up in the table.
      const node = structuredClone(TAGS[tag!]!) as DocumentNode;
      into.content!.push(node);
      // `hr` and `br` have no closing tag. If they were opened, the text behind a `<br>` would
      // land in the break instead of its paragraph, and the next closing tag would end the wrong
      // block. The others get an empty `content` at once, so `<p></p>` has one too.
      if (tag !== 'hr' && tag !== 'br') open.push(Object.assign(node, { content: [] }));
    }
  }
  return open[0]!;
}

function written(node: DocumentNode): string {
  // Goes from the last mark to the first, so that the first ends up outermost. The text nodes are
  // wrapped one by one: an italic run that was torn in two reads `<i>ran </i><i>home</i>` and
  // fails its case, while torn plain text does not show.
  if (node.type === 'text')
    return (node.marks ?? []).reduceRight((text, { type }) => `<${type[0]}>${text}</${type[0]}>`, node.text!);
  const inner = childNodes(node).map(written).join('');
  if (node.type === 'doc') return inner;
  // Throws if no entry fits, as there is nothing to take the tag from. Headings and sections need
  // exactly the attributes of the table: a heading with `level` 2 and an id besides is not found.
  // Paragraphs and lists may have an id, but it does not show in the tags.
  const [tag] = Object.entries(TAGS).find(
    ([, { type, attrs }]) =>
      type === node.type && (!attrs || JSON.stringify(attrs) === JSON.stringify(node.attrs)),
  )!;
  return tag === 'hr' || tag === 'br' ? `<${tag}>` : `<${tag}>${inner}</${tag}>`;
}

/**
 * Only the first occurrence is replaced; cases that need all of them call `replaceAll`. If `from`
 * does not occur, the text stays as it was, and the case then fails on the change that it expects.
 */
const replace = (from: string, to: string) => (text: string) => text.replace(from, to);

/**
 * `change` gets the text that the model has read and returns what the model writes. Where it takes
 * no argument, the case gives the whole answer itself, which has to fit the text in `before`.
 */
type Case = [what: string, before: string, change: (text: string) => string, after: string];

// Plain words do not tell of form: `plainWords` leaves `level` undefined, and `list` too unless
// the model has marked items. So headings, quotes and marks have to come from the stored blocks.
// In the case with bullets, `- Rope` without its sign is a known item, so the signs count as marks
// of a list. The answer then falls into four blocks at its line breaks, and `A lamp` becomes an
// item without `- ` in its words.
test.each<Case>([
  [
    'a corrected word takes the formatting of the word that it replaces',
    '<h2>Night</h2><p>She <i>ran hom</i> <b>fast</b>.</p><ul><li><p>One</p></li></ul>',
    replace('hom', 'home'),
    '<h2>Night</h2><p>She <i>ran home</i> <b>fast</b>.</p><ul><li><p>One</p></li></ul>',
  ],
  [
    'a partly formatted word, and a paragraph of one word',
    '<p>It was <i>un</i>believable, said Ann of the <i>Heron</i>s.</p><p>“<i>Ann!</i>”</p>',
    (text) => text.replaceAll('Ann', 'Bea'),
    '<p>It was <i>un</i>believable, said Bea of the <i>Heron</i>s.</p><p>“<i>Bea!</i>”</p>',
  ],
  [
    'a trailing space stays',
    '<p>Ann woke. </p><p>It was late.</p>',
    (text) => text.replace('Ann woke. ', 'Bea woke.'),
    '<p>Bea woke. </p><p>It was late.</p>',
  ],
  [
    'added words take the formatting of their neighbours',
    '<p>He <i>came back</i> late.</p><p><i>Dear Ann, I am well.</i></p>',
    (text) => `${text.replace('came back', 'came right back').replace('late', 'very late')} Yours, Bo.`,
    '<p>He <i>came right back</i> very late.</p><p><i>Dear Ann, I am well. Yours, Bo.</i></p>',
  ],
  [
    'beats, hidden sections, dividers and blank lines stay in place',
    '<beat><p>Go</p></beat><p>One.</p><hr><secret><p>He did it.</p></secret><p></p><p>Two.</p><beat><p>On</p></beat>',
    replace('Two', 'Three'),
    '<beat><p>Go</p></beat><p>One.</p><hr><secret><p>He did it.</p></secret><p></p><p>Three.</p><beat><p>On</p></beat>',
  ],
  [
    'a new paragraph joins the section of the paragraph before it',
    '<part><p>One.</p><beat><p>Go</p></beat></part><p>Two.</p>',
    replace('One.', 'One.\n\nNew.'),
    '<part><p>One.</p><p>New.</p><beat><p>Go</p></beat></part><p>Two.</p>',
  ],
  [
    'text is added before the first paragraph and after a quote',
    '<beat><p>Go</p></beat><quote><p>A letter.</p></quote><p>End.</p>',
    (text) => `Start.\n\n${text.replace('letter.', 'letter.\n\nShe read it.')}`,
    '<beat><p>Go</p></beat><p>Start.</p><quote><p>A letter.</p></quote><p>She read it.</p><p>End.</p>',
  ],
  [
    'a deleted paragraph removes its empty list item, its empty section and the divider at the end',
    '<p>One.</p><hr><p>Two.</p><ul><li><p>a</p></li><li><p>b</p></li></ul><part><p>Three.</p><p></p></part><hr><p>Four.</p>',
    () => 'One.\n\na',
    '<p>One.</p><hr><ul><li><p>a</p></li></ul>',
  ],
  [
    'text after the last list item becomes an item',
    '<p>To buy:</p><ul><li><p>Rope</p></li><li><p>Salt</p></li></ul>',
    (text) => `${text}\n\nA lamp`,
    '<p>To buy:</p><ul><li><p>Rope</p></li><li><p>Salt</p></li><li><p>A lamp</p></li></ul>',
  ],
  [
    'list items that come back with bullets',
    '<p>To buy:</p><ul><li><p>Rope</p></li><li><p>Salt</p></li></ul>',
    () => 'To buy:\n- Rope\n- A lamp\n- Salt',
    '<p>To buy:</p><ul><li><p>Rope</p></li><li><p>A lamp</p></li><li><p>Salt</p></li></ul>',
  ],
  [
    'the lines and stanzas of a poem',
    '<p><i>Red the sun</i><br><i>and blue</i><br><br><i>the sea, the sea</i></p><p>Sung.</p>',
    replace('blue', 'green'),
    '<p><i>Red the sun</i><br><i>and green</i><br><br><i>the sea, the sea</i></p><p>Sung.</p>',
  ],
  [
    'a paragraph is split, and two are joined',
    '<p>The <i>Mary Ann</i> lay in port. Nobody had seen the <i>Lark</i> since.</p><p>Rain fell <b>hard</b> on it.</p><p>It fell <b>all night</b> long.</p>',
    (text) => text.replace('port. ', 'port.\n\n').replace('it.\n\nIt', 'it. It'),
    '<p>The <i>Mary Ann</i> lay in port.</p><p>Nobody had seen the <i>Lark</i> since.</p><p>Rain fell <b>hard</b> on it. It fell <b>all night</b> long.</p>',
  ],
  [
    'paragraphs change places',
    '<h2>Night</h2><p>She <i>ran</i> home.</p><p>It rained.</p><p>Bo slept.</p>',
    () => 'It rained.\n\nBo slept.\n\nShe ran home.\n\nNight',
    '<p>It rained.</p><p>Bo slept.</p><p>She <i>ran</i> home.</p><h2>Night</h2>',
  ],
  [
    'a poem moves and is corrected',
    '<p><i>Red the sun</i><br><i>and blue the sea</i></p><p>Ann sang.</p><p>It rained.</p>',
    () => 'Ann sang.\n\nIt rained.\n\nRed the sun\nand green the sea',
    '<p>Ann sang.</p><p>It rained.</p><p><i>Red the sun</i><br><i>and green the sea</i></p>',
  ],
  [
    'all paragraphs change places, each with another word',
    '<p>Ann read the letter.</p><quote><p>The <i>boat</i> is old.</p><p>It was cold.</p></quote><p></p><ul><li><p>Two long oars</p></li></ul><p>She shut the door.</p>',
    () => 'He shut the door.\n\nTwo short oars\n\nIt is cold.\n\nThe boat was old.\n\nAnn got the letter.',
    '<p>He shut the door.</p><ul><li><p>Two short oars</p></li></ul><p></p><quote><p>It is cold.</p><p>The <i>boat</i> was old.</p></quote><p>Ann got the letter.</p>',
  ],
  [
    'a divider stays between two scenes that change places, and a blank line below its paragraph',
    '<p>Ann woke.</p><p></p><p>It rained.</p><hr><p>Bo slept.</p><secret><p>He did it.</p></secret><p>Tea.</p>',
    () => 'Bo slept.\n\nTea.\n\nAnn woke.\n\nIt rained.',
    '<p>Bo slept.</p><secret><p>He did it.</p></secret><p>Tea.</p><hr><p>Ann woke.</p><p></p><p>It rained.</p>',
  ],
  [
    'two dividers stay between three scenes when the last two change places',
    '<p>Ann woke.</p><hr><p>It rained.</p><hr><p>Bo slept.</p>',
    () => 'Ann woke.\n\nBo slept.\n\nIt rained.',
    '<p>Ann woke.</p><hr><p>Bo slept.</p><hr><p>It rained.</p>',
  ],
  [
    'of two dividers one stays when all between them is deleted',
    '<p>Ann woke.</p><hr><p>It rained.</p><p></p><p>Bo slept.</p><hr><p>Tea.</p>',
    () => 'Ann woke.\n\nTea.',
    '<p>Ann woke.</p><hr><p>Tea.</p>',
  ],
  [
    'a paragraph moves from above a list to below it, and another one into the list',
    '<p>To buy:</p><p>Ann woke.</p><ul><li><p>Rope</p></li><li><p>Salt</p></li></ul><p>Tea.</p>',
    () => 'Rope\n\nAnn woke.\n\nSalt\n\nTo buy:\n\nTea.',
    '<ul><li><p>Rope</p></li><li><p>Ann woke.</p></li><li><p>Salt</p></li></ul><p>To buy:</p><p>Tea.</p>',
  ],
  [
    'a list and a section move as a whole',
    '<ul><li><p>Rope</p></li><li><p>Salt</p></li></ul><p>One.</p><part><p>Two.</p><p></p><p>Three.</p></part><p>Four.</p><p>Five.</p>',
    () => 'Two.\n\nThree.\n\nOne.\n\nFour.\n\nFive.\n\nRope\n\nSalt',
    '<part><p>Two.</p><p></p><p>Three.</p></part><p>One.</p><p>Four.</p><p>Five.</p><ul><li><p>Rope</p></li><li><p>Salt</p></li></ul>',
  ],
  [
    'a dropped heading, between a paragraph that is split and one that begins with its word',
    '<p>It rained on Bo. He ran home.</p><h2>Ann</h2><p>Ann woke early that day.</p>',
    (text) => text.replace('Bo. ', 'Bo.\n\n').replace('\n\nAnn\n\n', '\n\n').replace('early', 'late'),
    '<p>It rained on Bo.</p><p>He ran home.</p><p>Ann woke late that day.</p>',
  ],
  [
    'a heading whose words are put into the paragraph',
    '<h2>Night</h2><p>She ran <i>home</i> alone.</p>',
    replace('Night\n\nShe', 'Night: she'),
    '<p>Night: she ran <i>home</i> alone.</p>',
  ],
  [
    'reworded headings, below a paragraph that is split, below joined ones, and above one that has their word',
    '<p>It rained on Bo. He ran home.</p><h2>Ann</h2><p>Ann woke early that day.</p><p>She got up.</p><h2>Noon</h2><p>Tea.</p>',
    () =>
      'It rained on Bo.\n\nHe ran home.\n\nMorning\n\nAnn woke late that day. She got up.\n\nAfternoon\n\nTea.',
    '<p>It rained on Bo.</p><p>He ran home.</p><h2>Morning</h2><p>Ann woke late that day. She got up.</p><h2>Afternoon</h2><p>Tea.</p>',
  ],
  [
    'the last paragraph of a letter is split, and what follows it is dropped',
    '<quote><p>Dear Ann, I am well.</p><p>Come home. The <i>boat</i> is ready.</p></quote><p>It rained.</p><p>She cried.</p>',
    (text) => text.replace('home. ', 'home.\n\n').replace('It rained.\n\n', ''),
    '<quote><p>Dear Ann, I am well.</p><p>Come home.</p><p>The <i>boat</i> is ready.</p></quote><p>She cried.</p>',
  ],
  [
    'a heading moves into a list',
    '<h2>Night</h2><ul><li><p>Rope</p></li><li><p>Salt</p></li></ul>',
    () => 'Rope\n\nNight\n\nSalt',
    '<ul><li><p>Rope</p></li><li><p>Night</p></li><li><p>Salt</p></li></ul>',
  ],
  [
    'a new paragraph in the place of another one, and one behind a poem',
    '<p>The <i>old man</i> sat by the river and waited.</p><p>Red the sun<br><br>and blue the sea</p><p>End.</p>',
    () =>
      'Nobody knew why the boat had left, or who was the man on board.\n\nRed the sun\n\nand blue the sea\n\nThey went on.\n\nEnd.',
    '<p>Nobody knew why the boat had left, or who was the man on board.</p><p>Red the sun<br><br>and blue the sea</p><p>They went on.</p><p>End.</p>',
  ],
  [
    'a completely new text has none of the old formatting',
    '<h2>Night</h2><p>The <i>old</i> man sat by the river.</p><beat><p>Go</p></beat>',
    () => 'Morning\n\nNobody knew the way, or why.\n\nThey went on.',
    '<p>Morning</p><p>Nobody knew the way, or why.</p><p>They went on.</p><beat><p>Go</p></beat>',
  ],
  [
    'plain quotes do not replace typographic ones when other words change',
    '<p>“I’m <i>here</i>,” she said.</p><p>“Are you?”</p>',
    () => '"I\'m back," she said.\n\n"Are you?"',
    '<p>“I’m <i>back</i>,” she said.</p><p>“Are you?”</p>',
  ],
  [
    'nor Ukrainian quotes and apostrophes',
    '<p>«Мар’яно, це <i>ти</i>?» — спитала Лукʼяна.</p><p>«Так».</p>',
    () => '"Мар\'яно, це він?" — спитала Лук\'яна.\n\n"Так".',
    '<p>«Мар’яно, це <i>він</i>?» — спитала Лукʼяна.</p><p>«Так».</p>',
  ],
  [
    'plain quotes replace typographic ones when nothing else changes',
    '<p>“I’m <i>here</i>,” she said.</p>',
    () => '"I\'m here," she said.',
    '<p>"I\'m <i>here</i>," she said.</p>',
  ],
  ['the text is deleted', '<p>One.</p><secret><p>x</p></secret>', () => ' ', '<secret><p>x</p></secret>'],
  ['text for an empty document', '<p></p>', () => 'One\nline.\n\n\nTwo.', '<p>One line.</p><p>Two.</p>'],
])('plain words: %s', (_, before, change, after) => {
  const stored = document(before);
  // The same `stored` gives the model its text and is the base for the answer. What the model does
  // not see, such as a beat, is therefore missing from the answer without having been deleted, and
  // `after` expects it to be there still.
  const result = rewriteText(stored, change(proseForAi(stored)), 'plainWords');
  expect(written(result)).toBe(after);
  // The tags do not show all attributes, so the document itself is handed over too. The return
  // value is not used: this line fails a case only by throwing.
  requireEditorDocument(result, 'scene');
});

// `|` parts the paragraphs, and `expected` lists their ids in the new order, with `-` for a
// paragraph that has none. An id can stay with one paragraph only: after a split the first half
// keeps `b` and the second is new, `a b - c`. Of joined paragraphs the one whose words come first
// gives the id: `Ann ran.` in front of the longer sentence makes it `a`, the other order makes it
// `b`.
test.each<[what: string, lines: string, expected: string, before?: string]>([
  ['is moved', 'It rained on Ann all night.|Nobody came.|Ann ran.', 'b c a'],
  ['changes places with another', 'Nobody came.|It rained on Ann all night.|Ann ran.', 'c b a'],
  ['is moved and corrected', 'Nobody came.|Ann ran.|It snowed on Ann all night.', 'c a b'],
  [
    'is put before the previous one and joined with it',
    'It rained on Ann all night. Ann ran.|Nobody came.',
    'b c',
  ],
  ['is joined with the next one', 'Ann ran. It rained on Ann all night.|Nobody came.', 'a c'],
  ['is split', 'Ann ran.|It rained|on Ann all night.|Nobody came.', 'a b - c'],
  [
    'begins a word of a new one',
    'Nobody came.|Ann ran.|Yesterday it rained.',
    'b c -',
    'Yes|Nobody came.|Ann ran.',
  ],
  [
    'changes places with similar ones and is corrected',
    'It felt cold and Bo slept.|It was cold and late. She ran to her.|He ran to her. It was cold there.',
    'c b a',
    'She ran to her. It was cold there.|It was cold and late. He ran to her.|It was cold and Bo slept.',
  ],
])('paragraphs keep their ids when one %s', (_, lines, expected, before) => {
  const texts = (before ?? 'Ann ran.|It rained on Ann all night.|Nobody came.').split('|');
  const stored = document(texts.map((text) => `<p>${text}</p>`).join(''));
  // There are three letters, so a case may have three paragraphs at most: a fourth one would have
  // no id and read as `-`, like a new one.
  for (const [index, block] of stored.content!.entries()) block.attrs = { id: 'abc'[index] };
  // In plain words a blank line parts two blocks, so each `|` has to become one.
  const { content } = rewriteText(stored, lines.replaceAll('|', '\n\n'), 'plainWords');
  expect(content!.map(({ attrs }) => attrs?.id ?? '-').join(' ')).toBe(expected);
});

// Here the model sees headings, lists, bold and italics, so these follow its answer: `# Her life`
// makes a heading of level 1 out of one of level 2, and `rows` without its asterisks is no longer
// bold. Underlining has no sign in Markdown and has to stay. The quotes differ from the plain
// words as well: if a model only makes them plain, the typographic ones are expected to stay.
// Signs that were stored as text become a list only if they give more than one block: `- Age: 40`
// and `- Tall` do, `1. May` alone does not.
test.each<Case>([
  [
    'formatting without a Markdown syntax stays, all other follows the model',
    '<h2>Life</h2><p>Ann <b>rows</b> <u>the boat</u>.</p><p>She is <i>old</i>.</p>',
    (text) => text.replace('## Life', '# Her life').replace('**rows**', 'rows').replace('old', 'very old'),
    '<h1>Her life</h1><p>Ann rows <u>the boat</u>.</p><p>She is <i>very old</i>.</p>',
  ],
  [
    'bold italics',
    '<p>Ann is <b><i>very</i></b> old.</p>',
    replace('old', 'young'),
    '<p>Ann is <b><i>very</i></b> young.</p>',
  ],
  [
    'a list gets a new item, and a new list follows',
    '<ul><li><p><b>Age:</b> 40</p></li><li><p>Tall</p></li></ul><p>End.</p>',
    (text) => text.replace('- Tall', '- Tall\n- Loud').replace('End.', 'End.\n\n1. One\n2. Two'),
    '<ul><li><p><b>Age:</b> 40</p></li><li><p>Tall</p></li><li><p>Loud</p></li></ul><p>End.</p><ol><li><p>One</p></li><li><p>Two</p></li></ol>',
  ],
  [
    'a paragraph after a list',
    '<ul><li><p>Tall</p></li></ul>',
    (text) => `${text}\n\nShe rows.`,
    '<ul><li><p>Tall</p></li></ul><p>She rows.</p>',
  ],
  [
    'text that only looks like Markdown',
    '<p>A grid of 3 * 4 * 5 for Ann, <i>old</i>.</p><p>1990. Ann is born.</p><p>- Ann</p><p># of Ann</p><p>Ann: f***, f***!</p>',
    (text) => `${text.replaceAll('Ann', 'Bea')}\n\n**Tall**`,
    '<p>A grid of 3 * 4 * 5 for Bea, <i>old</i>.</p><p>1990. Bea is born.</p><p>- Bea</p><p># of Bea</p><p>Bea: f***, f***!</p><p><b>Tall</b></p>',
  ],
  [
    'a line that only looks like a list item moves',
    '<p>1990. Ann is born.</p><p>She waits for the boat, and nobody comes.</p>',
    () => 'She waits for the boat, and nobody comes.\n\n1990. Ann is born.',
    '<p>She waits for the boat, and nobody comes.</p><p>1990. Ann is born.</p>',
  ],
  [
    'a text that comes back with the indentation of the XML',
    '<p>Ann <i>rows</i>.</p><p>She waits.</p>',
    (text) => text.replace('waits', 'sings').replaceAll('\n\n', '\n\n          '),
    '<p>Ann <i>rows</i>.</p><p>She sings.</p>',
  ],
  [
    'Markdown that was stored as plain text',
    '<p>**Ann** rows.</p><p>- Age: 40<br>- Tall</p><p>1. May</p><p>She waits.</p>',
    replace('40', '41'),
    '<p>**Ann** rows.</p><ul><li><p>Age: 41</p></li><li><p>Tall</p></li></ul><p>1. May</p><p>She waits.</p>',
  ],
  [
    'plain quotes, and lists with something between them that the model does not see',
    '<p>“I’m <u>here</u>.”</p><ul><li><p>Tall</p></li></ul><hr><ul><li><p><u>Loud</u></p></li></ul><secret><p>x</p></secret><ul><li><p>Old</p></li></ul>',
    (text) => text.replace('“I’m here.”', '"I\'m back."').replace('Old', 'Very old'),
    '<p>“I’m <u>back</u>.”</p><ul><li><p>Tall</p></li></ul><hr><ul><li><p><u>Loud</u></p></li></ul><secret><p>x</p></secret><ul><li><p>Very old</p></li></ul>',
  ],
  [
    'plain quotes in a text that has not changed',
    '<p>“I’m <u>here</u>.”</p><ul><li><p>Tall</p><p><u>and</u> loud</p></li></ul>',
    (text) => text.replace('“I’m here.”', '"I\'m here."'),
    '<p>“I’m <u>here</u>.”</p><ul><li><p>Tall</p><p><u>and</u> loud</p></li></ul>',
  ],
  ['plain quotes alone', '<p>“I’m <u>here</u>.”</p>', () => '"I\'m here."', '<p>“I’m <u>here</u>.”</p>'],
  [
    'typographic quotes replace plain ones',
    '<p>"I\'m <u>here</u>."</p>',
    () => '“I’m here.”',
    '<p>“I’m <u>here</u>.”</p>',
  ],
  [
    'an empty list item is filled, and an item becomes a paragraph between two lists',
    '<ul><li><p><u>Tall</u></p></li><li><p></p></li><li><p><u>Loud</u></p></li><li><p>Old</p></li></ul>',
    () => '- Tall\n- Kind\n\nLoud\n\n- Old',
    '<ul><li><p><u>Tall</u></p></li><li><p>Kind</p></li></ul><p><u>Loud</u></p><ul><li><p>Old</p></li></ul>',
  ],
  [
    'an empty list item that the model leaves empty',
    '<p><u>Tall</u></p><ul><li><p>Old</p></li><li><p></p></li></ul>',
    replace('Tall', 'Short'),
    '<p><u>Short</u></p><ul><li><p>Old</p></li><li><p></p></li></ul>',
  ],
  [
    'a section with nothing but an empty list item',
    '<p><u>Tall</u></p><part><ul><li><p></p></li></ul></part>',
    () => 'Short',
    '<p><u>Short</u></p><part><p></p></part>',
  ],
])('Markdown: %s', (_, before, change, after) => {
  const stored = document(before);
  // Hidden sections are taken out before the Markdown is made, but `rewriteText` gets the whole
  // document. So a case can check that a section which the model has never seen still stands
  // between the same lists.
  const seen = richTextToMarkdown(stripAiHiddenSections(stored));
  const result = rewriteText(stored, change(seen), 'markdown');
  expect(written(result)).toBe(after);
  // `markdown` sorts the marks by the schema `plain`, so its results are held against that kind
  // and not against `scene`.
  requireEditorDocument(result, 'plain');
});

/** All blocks of a text, but not the words in them. */
const blocksIn = (node: DocumentNode): DocumentNode[] =>
  childNodes(node)
    .filter(({ type }) => type !== 'text' && type !== 'hardBreak')
    .flatMap((block) => [block, ...blocksIn(block)]);

// Nobody can write down the expected documents here, so a round checks rules instead: an unchanged
// text changes nothing, the words read as the model wrote them, no id stands twice, and beats and
// hidden sections keep what is in them. The calls of `dice` share one seeded sequence, so a
// failure can be repeated, but another kind of block or change also alters the texts of the later
// rounds.
test('after random changes the text reads as the model wrote it, and hidden parts are still there', () => {
  const dice = createRandom(7);
  // So few words that the sentences share many of them. Different blocks then look alike, which
  // makes it hard to tell which of them became which.
  const words = 'red blue sea ship night old man went home and then'.split(' ');
  const sentence = () => Array.from({ length: 1 + dice.below(12) }, () => dice.pick(words)).join(' ');
  const paragraph = () => `<p>${sentence()} <i>${sentence()}</i><br>${sentence()}</p>`;
  // Functions, so that a block gets new sentences whenever it is picked. `paragraph` stands here
  // twice to come up more often. The paragraph with two breaks in a row has a blank line within
  // itself, so a single block can reach the model as two parts. Beats, hidden sections and lists
  // also stand inside or around other blocks, since a change next to them is where they could get
  // lost.
  const blocks = [
    paragraph,
    paragraph,
    () => '<p></p>',
    () => '<hr>',
    () => `<h2>${sentence()}</h2>`,
    () => `<beat><p>${sentence()}</p></beat>`,
    () => `<secret>${paragraph()}</secret>`,
    () => `<p>${sentence()}<br><br><b>${sentence()}</b></p>`,
    () => `<part>${paragraph()}<beat>${paragraph()}</beat></part>`,
    () => `<ul><li>${paragraph()}<ul><li>${paragraph()}</li></ul></li><li>${paragraph()}</li></ul>`,
    () => `<quote>${paragraph()}${paragraph()}</quote>`,
  ];
  // What a model may do to the parts, done in place: drop one, add two, replace one, move up to
  // two to the end, or go on writing in one. In the move, `splice` has taken the parts out before
  // `push` adds them. At the last part it finds only one to move, which then stays where it was.
  const changes: ((parts: string[], at: number) => void)[] = [
    (parts, at) => parts.splice(at, 1),
    (parts, at) => parts.splice(at, 0, sentence(), sentence()),
    (parts, at) => parts.splice(at, 1, sentence()),
    (parts, at) => parts.push(...parts.splice(at, 2)),
    (parts, at) => parts.splice(at, 1, `${parts[at]} ${sentence()}`),
  ];
  // The beats and hidden sections with all that is in them, as tags. They are sorted because
  // blocks may change places with them, so their order is not checked, only that none is lost,
  // doubled or altered. `\1` lets a match end at the closing tag of its own kind. Without a match
  // the result is undefined on both sides, which is equal too.
  const unseen = (source: string) => source.match(/<(beat|secret)>.*?<\/\1>/g)?.sort();
  for (let round = 0; round < 300; round += 1) {
    const before = Array.from({ length: 1 + dice.below(8) }, () => dice.pick(blocks)()).join('');
    const stored = document(before);
    // The old attributes are kept beside the id: without its level or its title, a heading or a
    // section would have no tag in `written`.
    for (const [id, block] of blocksIn(stored).entries()) block.attrs = { ...block.attrs, id: String(id) };
    // A model that returns what it has read must change nothing: no id, no mark, no empty
    // paragraph, no divider. This has to be checked before the parts are changed.
    expect(rewriteText(stored, proseForAi(stored), 'plainWords')).toEqual(stored);

    // If there is nothing to read, `split` still gives one part, the empty text, so the first
    // change has a place to work on.
    const parts = proseForAi(stored).split('\n\n');
    // Runs once even if the dice give 0, so no round goes without a change. Later changes work on
    // the outcome of the earlier ones: a part that was just added can be moved or dropped again.
    for (let count = dice.below(4); count >= 0; count -= 1)
      dice.pick(changes)(parts, dice.below(parts.length));
    const result = rewriteText(stored, parts.join('\n\n'), 'plainWords');
    // A line break that the model writes may become a space, and blocks may be parted in another
    // way than the parts were. So only the words and their order are compared, not the blanks
    // between them.
    const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
    // `before` is the message of a failure: it shows the tags of the round, from which `document`
    // can build the text again.
    expect(inOneLine(proseForAi(result)), before).toBe(inOneLine(parts.join('\n\n')));
    // New blocks have no id, and the empty array drops them from the list. This has to happen
    // before the ids are deleted below.
    const ids = blocksIn(result).flatMap(({ attrs }) => attrs?.id ?? []);
    // A set keeps equal ids once, so it is smaller than the list if two blocks have the same one,
    // as could happen when a paragraph is split or a list is divided.
    expect(new Set(ids).size, before).toBe(ids.length);
    // `written` compares the attributes of headings and sections as a whole, so with `{ level: 2,
    // id: '3' }` it would find no tag and throw. `stored` is not read again in this round, so it
    // does not matter if the result shares blocks with it.
    for (const { attrs } of blocksIn(result)) delete attrs?.id;
    expect(unseen(written(result)), before).toEqual(unseen(before));
    requireEditorDocument(result, 'scene');
  }
});
