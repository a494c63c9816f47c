/*
 * Checks what threeWayMerge makes of three texts: the known one from which both authors started,
 * the writer's own, which lies in a Transform and is changed in place, and the incoming one. Where
 * something of the incoming changes is left out, the cases expect it to return false. Two tables
 * hold fixed cases, written as plain strings or as tags with ids and marks. Two random tests then
 * compare the result with a text built directly from both sets of changes, or with rules that must
 * hold for any changes. The last test merges a very large paste.
 */
import { type Node, Schema } from '@tiptap/pm/model';
import { Transform } from '@tiptap/pm/transform';
import { expect, test } from 'vitest';
import { createRandom } from '../../../test/support/seeded-random';
import type { DocumentMark, DocumentNode } from './document';
import { editorSchemas } from './editor-schema';
import { threeWayMerge } from './three-way-merge';

/**
 * The blocks of this small schema have no attributes, so there are no ids by which a paragraph
 * could be found again, and the merge has only the words and their order to go by.
 */
const schema = new Schema({
  nodes: {
    doc: { content: '(paragraph | section)+' },
    paragraph: { content: 'text*' },
    section: { content: 'paragraph+' },
    text: {},
  },
});
/**
 * ProseMirror allows no empty text node, so an empty part becomes a paragraph without content. The
 * empty string still gives one paragraph, because splitting it yields one empty part, and so even
 * documentOf('') meets the schema, which asks for at least one block.
 */
const paragraphsOf = (blocks: string) =>
  blocks.split('|').map((text) => schema.node('paragraph', null, text ? [schema.text(text)] : []));
const documentOf = (blocks: string) => schema.node('doc', null, paragraphsOf(blocks));
/**
 * The same paragraphs one level deeper, with an empty paragraph on either side. A merge that
 * counts on paragraphs right under the document would pass with documentOf and fail with this.
 */
const sectionOf = (blocks: string) =>
  schema.node('doc', null, [
    schema.node('paragraph'),
    schema.node('section', null, paragraphsOf(blocks)),
    schema.node('paragraph'),
  ]);
const textOf = (parent: Node) => parent.children.map(({ textContent }) => textContent).join('|');

// Here typed is what the writer has made of the known text, and together the expected result. From
// 'Ann ran|Ann' the writer makes 'Anna ran|Ann' and the other author 'Bea ran|Bea': both have
// changed the first word, so Anna stays, the second paragraph takes Bea, and the answer is false.
// When both add a sentence behind the same one, the incoming sentence stands first, yet when both
// fill an empty text, the writer's paragraph does.
test.each<[what: string, known: string, typed: string, incoming: string, together: string, isWhole: boolean]>(
  [
    [
      'a change in another paragraph',
      'Ann|ran|off',
      'Ann|ran|off, late',
      'Bea|ran|off',
      'Bea|ran|off, late',
      true,
    ],
    [
      'changes before and after the writer’s',
      'Ann|ran|Ann',
      'Ann|ran far|Ann',
      'Bea|ran|Bea',
      'Bea|ran far|Bea',
      true,
    ],
    [
      'a changed paragraph before one that the writer has added',
      'Ann|ran',
      'Ann|It rained.|ran',
      'Bea|ran',
      'Bea|It rained.|ran',
      true,
    ],
    [
      'paragraphs added by both',
      'Ann|ran',
      'Ann|It rained.|ran',
      'Ann|ran|End',
      'Ann|It rained.|ran|End',
      true,
    ],
    [
      'a change after paragraphs that the writer has deleted',
      'a|b|Ann|ran',
      'Ann|ran',
      'a|b|Bea|ran',
      'Bea|ran',
      true,
    ],
    ['deleted paragraphs', 'a|b|c|d', 'a|b|c|d, e', 'a|d', 'a|d, e', true],
    [
      'a changed word in the paragraph where the writer types',
      'Ann ran.|Ann',
      'Ann ran. She fell.|Ann',
      'Bea ran.|Bea',
      'Bea ran. She fell.|Bea',
      true,
    ],
    ['a changed word right before the typed ones', 'To Ann', 'To Ann, who', 'To Bea', 'To Bea, who', true],
    [
      'a changed word right after the typed ones',
      'So did Ann',
      'So did Tom and Ann',
      'So did Bea',
      'So did Tom and Bea',
      true,
    ],
    [
      'a changed word later in the same sentence',
      'Ann ran to Tom.',
      'Ann has run to Tom.',
      'Ann ran to Bo.',
      'Ann has run to Bo.',
      true,
    ],
    ['a paragraph added between two that the writer has deleted', 'a|b|c', 'a', 'a|b|Ann|c', 'a|Ann', true],
    [
      'a sentence added after one that the writer has deleted',
      'Ann ran. She fell.',
      'Ann ran.',
      'Ann ran. She fell. Bo too.',
      'Ann ran. Bo too.',
      true,
    ],
    [
      'no words added to a sentence that the writer has deleted',
      'Ann ran. Bo',
      'Ann ran.',
      'Ann ran. Bo fell',
      'Ann ran.',
      false,
    ],
    ['the texts of both where there was none', '', 'Ann ran.', 'It rained.', 'Ann ran.|It rained.', true],
    ['the same change by both, only once', 'Ann|Bo', 'Ann|ran|Bea', 'Ann|ran|Bea', 'Ann|ran|Bea', true],
    ['no other change of the same word', 'Ann ran|Ann', 'Anna ran|Ann', 'Bea ran|Bea', 'Anna ran|Bea', false],
    ['no change in a paragraph that the writer has deleted', 'a|Ann|b', 'a|b', 'a|Bea|b', 'a|b', false],
    [
      'the move of a sentence that the writer has changed',
      'Ann ran.|She fell.',
      'Ann ran.|She got up.',
      'Bea.|Ann ran. She fell.',
      'Bea.|Ann ran. She got up.',
      true,
    ],
    ['deletions by both, even if nothing is left', '|Ann', '', 'Ann', '', true],
    [
      'a changed word before paragraphs that the writer has added, changed and deleted',
      'Ann ran home.|It rained.|Nobody came.',
      'Ann ran home.|A dog barked.|It snowed.',
      'Bea ran home.|It rained.|Nobody came.',
      'Bea ran home.|A dog barked.|It snowed.',
      true,
    ],
    [
      'a changed word before sentences that the writer has added',
      'Ann ran home.|It rained.|Nobody came.',
      'Ann ran home, and in. She sat down.|It rained.|Nobody came.',
      'Bea ran home.|It rained.|Nobody came.',
      'Bea ran home, and in. She sat down.|It rained.|Nobody came.',
      true,
    ],
    [
      'a sentence added after one whose end the writer has changed',
      'Ann ran home.|It rained.|Nobody came.',
      'Ann ran home, fast!|It rained.|Nobody came…',
      'Ann ran home.|It rained.|Nobody came. Then Bea did.',
      'Ann ran home, fast!|It rained.|Nobody came… Then Bea did.',
      true,
    ],
    [
      'sentences added by both at the same place',
      'Ann ran home.|It rained.|Nobody came.',
      'Ann ran home.|It rained.|Nobody came. Then he did.',
      'Ann ran home.|It rained.|Nobody came. So far.',
      'Ann ran home.|It rained.|Nobody came. So far. Then he did.',
      true,
    ],
  ],
)('a merge into the text of the writer contains %s', (_, known, typed, incoming, together, isWhole) => {
  const text = new Transform(documentOf(typed));
  // False does not mean that nothing was merged. In the case with Anna, the second paragraph has
  // changed all the same, so the text is compared whatever the answer is.
  expect(threeWayMerge(text, documentOf(known), documentOf(incoming))).toBe(isWhole);
  // check() throws if the result breaks the schema. It also tells an empty paragraph from a
  // document without blocks, which the comparison of strings cannot: after deletions by both, ''
  // is expected, and there must still be a paragraph behind it.
  text.doc.check();
  expect(textOf(text.doc)).toBe(together);

  const section = new Transform(sectionOf(typed));
  expect(threeWayMerge(section, sectionOf(known), sectionOf(incoming))).toBe(isWhole);
  section.doc.check();
  // The section is the second block only while the empty paragraph before it is still there, so a
  // merge that drops that one changes what is read here.
  expect(textOf(section.doc.child(1))).toBe(together);
});

const TAGS: Record<string, string> = {
  p: 'paragraph',
  h: 'heading',
  ul: 'bulletList',
  li: 'listItem',
  quote: 'blockquote',
  part: 'collapsible',
  beat: 'beat',
  hr: 'horizontalRule',
};
const MARKS: Record<string, string> = { b: 'bold', i: 'italic', color: 'highlight', ai: 'aiInteraction' };
/** The attribute that gets the second value in a tag, or the value of a mark. */
const VALUES: Record<string, string> = { h: 'level', part: 'title', color: 'color', ai: 'callId' };

/** Parses a text written as tags: `<p a>` is a paragraph with the id “a”. */
function tagged(source: string): Node {
  // The last entry is the innermost open block, and new content goes into it. A closing tag
  // removes the last block, or the last mark, without comparing names, so the tags of a case must
  // be nested correctly.
  const open: DocumentNode[] = [{ type: 'doc', content: [] }];
  const marks: DocumentMark[] = [];
  // Matches either a tag with up to two values or the text up to the next tag. A missing value is
  // an empty string: the tag h a 2 gives first 'a' and second '2', while a bare p gives two empty
  // strings. For a text, the other groups are undefined.
  for (const [, close, tag, first, second, text] of source.matchAll(/<(\/?)(\w+) ?(\w*) ?(\w*)>|([^<]+)/g)) {
    const { content } = open.at(-1)!;
    // The list is copied, because later tags go on changing it. If the texts shared it, all of
    // them would end up with the marks that are open at the end, which are none.
    if (text) content!.push({ type: 'text', text, marks: [...marks] });
    else if (close) MARKS[tag!] ? marks.pop() : open.pop();
    else if (MARKS[tag!]) marks.push({ type: MARKS[tag!]!, attrs: { [VALUES[tag!] ?? '']: first } });
    else {
      const value = tag === 'h' ? Number(second) : second;
      // A missing id becomes null. Some expected results need such paragraphs, for example the
      // last one where both authors have filled the same empty paragraph. For a tag without an
      // entry in VALUES, undefined is spread, which adds nothing.
      const attrs = { id: first || null, ...(VALUES[tag!] && { [VALUES[tag!]!]: value }) };
      content!.push({ type: TAGS[tag!]!, attrs, content: [] });
      if (tag !== 'hr') open.push(content!.at(-1)!);
    }
  }
  return editorSchemas.scene.nodeFromJSON(open[0]);
}

// A case that gives no isWhole expects true. The ids link the blocks of the three texts: when the
// writer splits paragraph a and the other author changes Ann to Bea in its second half, Bea must
// land in the writer's new paragraph b, which theirs does not have. Sometimes the ids are no help,
// as two headings share the id a or the known text has none, and the right block must be found all
// the same.
test.each<[what: string, known: string, own: string, theirs: string, together: string, isWhole?: boolean]>([
  [
    'a changed word between two that the writer has changed',
    '<p a>Ann ran home. It rained. Nobody came.</p>',
    '<p a>Bea ran home. It rained. Nobody left.</p>',
    '<p a>Ann ran home. It snowed. Nobody came.</p>',
    '<p a>Bea ran home. It snowed. Nobody left.</p>',
  ],
  [
    'no changed word of a sentence that the writer has rewritten',
    '<p a>Ann ran to the old house.</p>',
    '<p a>It was the best of times.</p>',
    '<p a>Ann ran to an old house.</p>',
    '<p a>It was the best of times.</p>',
    false,
  ],
  [
    'marks around changed words, and a changed word within marks',
    '<p a>It rained hard. <i>Nobody</i> <ai x>came</ai>.</p>',
    '<p a>It snowed hard. <i>Nobody</i> <ai x>came</ai> <b>by night</b>.</p>',
    '<p a><b>It rained hard.</b> <i>Who</i> <ai x>came</ai>.</p>',
    '<p a><b>It snowed hard.</b> <i>Who</i> <ai x>came</ai> <b>by night</b>.</p>',
  ],
  [
    'no second colour for the same words',
    '<p a>It rained.</p>',
    '<p a><color red>It rained</color>.</p>',
    '<p a><color blue>It rained</color>.</p>',
    '<p a><color red>It rained</color>.</p>',
    false,
  ],
  [
    'a changed word in a paragraph that the writer has split',
    '<p a>It rained. Ann ran.</p>',
    '<p a>It rained.</p><p b>Ann ran.</p>',
    '<p a>It rained. Bea ran.</p>',
    '<p a>It rained.</p><p b>Bea ran.</p>',
  ],
  [
    'the joining of two paragraphs, with the word that the writer has changed',
    '<p a>It rained.</p><p b>Ann ran.</p>',
    '<p a>It rained.</p><p b>Bea ran.</p>',
    '<p a>It rained. Ann ran.</p>',
    '<p a>It rained. Bea ran.</p>',
  ],
  [
    'a sentence added to a paragraph after which the writer has added another one',
    '<p a>Ann ran home.</p>',
    '<p a>Ann ran off.</p><p b>She fell.</p>',
    '<p a>Ann ran home. Bo too.</p>',
    '<p a>Ann ran off. Bo too.</p><p b>She fell.</p>',
  ],
  [
    'words in an empty paragraph after which the writer begins another one',
    '<p a>Ann ran.</p><p b></p>',
    '<p a>Ann ran.</p><p b></p><p c>Sh</p>',
    '<p a>Ann ran.</p><p b>Bo too.</p>',
    '<p a>Ann ran.</p><p b>Bo too.</p><p c>Sh</p>',
  ],
  [
    'words in an empty paragraph in which the writer has begun the next one too',
    '<p a>Ann ran.</p><p b></p>',
    '<p a>Ann ran.</p><p b>Fog.</p><p c>Sh</p>',
    '<p a>Ann ran.</p><p b>Bo too.</p>',
    '<p a>Ann ran.</p><p b>Fog.</p><p c>Sh</p><p>Bo too.</p>',
  ],
  [
    'new paragraphs above those in which the writer is typing, also if the known ones have no ids',
    '<p>Ann ran.</p><p>Bo fell.</p>',
    '<p a>Ann ran. Sh</p><p b>Bo fell. He</p>',
    '<p>It rained.</p><p>Then Ann ran.</p><p>It snowed.</p><p>Bo fell. Cid too.</p>',
    '<p>It rained.</p><p a>Then Ann ran. Sh</p><p>It snowed.</p><p b>Bo fell. Cid too. He</p>',
  ],
  [
    'the move of a paragraph in which the writer has changed a word',
    '<p a>It rained.</p><p b>Ann ran.</p><p c>Bo fell.</p>',
    '<p a>It snowed.</p><p b>Ann ran.</p><p c>Bo fell.</p>',
    '<p b>Ann ran.</p><p c>Bo fell.</p><p a>It rained.</p>',
    '<p b>Ann ran.</p><p c>Bo fell.</p><p a>It snowed.</p>',
  ],
  [
    'the next paragraph behind the sentence that the writer is typing, with a space between them',
    '<p a>Ann ran. </p><p b>Bo fell.</p>',
    '<p a>Ann ran. She sang.</p><p b>Bo fell.</p>',
    '<p a>Ann ran. Bo fell.</p>',
    '<p a>Ann ran. She sang. Bo fell.</p>',
  ],
  [
    'a paragraph that was put before the previous one and joined with it, with the sentence that the writer is typing',
    '<p a>Ann ran home alone.</p><p b>Bo fell.</p>',
    '<p a>Ann ran home alone.</p><p b>Bo fell. She sang.</p>',
    '<p b>Bo fell. Ann ran home alone.</p>',
    '<p b>Bo fell. She sang. Ann ran home alone.</p>',
  ],
  [
    'what the writer adds to a deleted paragraph, but not in a new sentence that has the same word',
    '<p a>Ann</p><p b>Bo fell.</p>',
    '<p a>Ann ran</p><p b>Bo fell.</p>',
    '<p b>Bo fell. Then Ann came home.</p>',
    '<p a>Ann ran</p><p b>Bo fell. Then Ann came home.</p>',
    false,
  ],
  [
    'the move of a sentence in which the writer has changed a word',
    '<p a>Ann ran. She fell.</p><p b>Bo came.</p>',
    '<p a>Ann ran. She slept.</p><p b>Bo came.</p>',
    '<p a>Ann ran.</p><p b>She fell. Bo came.</p>',
    '<p a>Ann ran.</p><p b>She slept. Bo came.</p>',
  ],
  [
    'all sentences that the writer has moved to the next paragraph, and the new one that they begin before it',
    '<p a>Ann ran. He said nothing. Bo fell. He said nothing.</p><p b>Cid came. It rained.</p>',
    '<p a></p><p c>Sh</p><p b>Cid came. Ann ran. He said nothing. Bo fell. He said nothing. It rained.</p>',
    '<p a>Ann ran. He said nothing. Bo fell. He said nothing.</p><p b>Cid came. Snow fell.</p>',
    '<p a></p><p c>Sh</p><p b>Cid came. Ann ran. He said nothing. Bo fell. He said nothing. Snow fell.</p>',
  ],
  [
    'neither half of a move to a paragraph that the writer has rewritten',
    '<p a>Ann ran. She fell down.</p><p b>It rained.</p><p c>Bo</p>',
    '<p a>Ann ran. She fell down.</p><p b>It rained.</p><p c>Cid</p>',
    '<p a>Ann ran.</p><p b>It rained.</p><p c>She fell down.</p>',
    '<p a>Ann ran. She fell down.</p><p b>It rained.</p><p c>Cid</p>',
    false,
  ],
  [
    'a single word whose move to a paragraph that the writer has changed was refused',
    '<p a>Ann ran.</p><p b>She saw Bo.</p>',
    '<p a>Ann ran.</p><p b>She saw Cid.</p>',
    '<p a>Bo ran.</p><p b>She saw that Ann ran.</p>',
    '<p a>Ann ran.</p><p b>She saw Cid.</p>',
    false,
  ],
  [
    'a word whose move was refused because of a refused change in a third paragraph',
    '<p a>It was Ann there.</p><p b>Dan saw Bo run.</p><p c>Rain fell.</p>',
    '<p a>It was Ann there.</p><p b>Dan saw Bo walk.</p><p c>Rain fell.</p>',
    '<p a>It was Cid there.</p><p b>Dan saw Eve.</p><p c>Rain fell on Ann there and Bo run.</p>',
    '<p a>It was Ann there.</p><p b>Dan saw Bo walk.</p><p c>Rain fell.</p>',
    false,
  ],
  [
    'changes of blocks that have the same id',
    '<h a 1>Night</h><h a 2>Rain</h>',
    '<h a 1>Night falls</h><h a 2>Rain</h>',
    '<h a 1>Night</h><h a 3>Rain</h><p b>End.</p>',
    '<h a 1>Night falls</h><h a 3>Rain</h><p b>End.</p>',
  ],
  [
    'a paragraph that both have added, only once',
    '<p a>Teh cat</p><p b>sat.</p>',
    '<p a>The dog</p><p c>It rained.</p><p b>sat.</p>',
    '<p a>The cat</p><p d>It rained.</p><p e>Hard.</p><p b>sat.</p>',
    '<p a>The dog</p><p c>It rained.</p><p e>Hard.</p><p b>sat.</p>',
  ],
  [
    'a changed word in a list item that the writer has split, and a new item',
    '<ul u><li i><p a>Rope and lamps</p></li></ul>',
    '<ul u><li i><p a>Rope</p></li><li j><p b>and lamps</p></li></ul>',
    '<ul u><li i><p a>Rope and lights</p></li><li k><p c>Salt</p></li></ul>',
    '<ul u><li i><p a>Rope</p></li><li j><p b>and lights</p></li><li k><p c>Salt</p></li></ul>',
  ],
  [
    'a new title of a section, and changes in the beat, the quote and the heading inside',
    '<part s Old><beat t><p a>Go.</p></beat><quote q><p b>Rain.</p></quote><h c 1>Night falls</h></part>',
    '<part s Old><beat t><p a>Go on.</p></beat><quote q><p b>Rain.</p><p d>Sun.</p></quote><h c 1>Night fell</h></part>',
    '<part s New><beat t><p a>Go.</p><p e>Now.</p></beat><quote q><p b>Snow.</p></quote><h c 2>Night falls</h></part>',
    '<part s New><beat t><p a>Go on.</p><p e>Now.</p></beat><quote q><p b>Snow.</p><p d>Sun.</p></quote><h c 2>Night fell</h></part>',
  ],
  [
    'a remark in a removed paragraph within the section that the other author has put around it',
    '<p a>It rained.</p><p b>She ran.</p>',
    '<p a>It rained.</p>',
    '<p a>It rained.</p><part s><p b>She ran. Why?</p></part>',
    '<p a>It rained.</p><part s><p>Why?</p></part>',
    false,
  ],
  [
    'a paragraph that was written anew, and behind it the sentence that the writer has added within the old one',
    '<p a>The house was old and cold. Nobody had lived in it for years.</p><p b>It rained.</p>',
    '<p a>The house was old and cold. Ann sang. Nobody had lived in it for years.</p><p b>It rained.</p>',
    '<p a>A telephone rang at four in the morning. Vane took his coat and the keys.</p><p b>It rained.</p>',
    '<p>A telephone rang at four in the morning. Vane took his coat and the keys.</p><p a>Ann sang. </p><p b>It rained.</p>',
  ],
  [
    'a paragraph that was written anew, with the sentence that the writer is typing at its end',
    '<p a>The house was old and cold. Nobody had lived in it for years.</p>',
    '<p a>The house was old and cold. Nobody had lived in it for years. Ann sa</p>',
    '<p a>A telephone rang at four in the morning. Vane took his coat and the keys.</p>',
    '<p a>A telephone rang at four in the morning. Vane took his coat and the keys. Ann sa</p>',
  ],
  [
    'fewer paragraphs that were written anew, and a sentence that the writer has added to the second old one',
    '<p a>The house was old and cold.</p><p b>Nobody had lived in it for years. It stood alone.</p>',
    '<p a>The house was old and cold.</p><p b>Nobody had lived in it for years. Ann sang. It stood alone.</p>',
    '<p c>A telephone rang at four in the morning, and Vane took his coat.</p>',
    '<p a>A telephone rang at four in the morning, and Vane took his coat.</p><p b>Ann sang. </p>',
  ],
  [
    'no paragraph that was written anew where the writer has changed a word, but the next one',
    '<p a>The house was old and cold. Nobody had lived in it for years.</p><p b>Rain fell on the black roof.</p>',
    '<p a>The house was old and damp. Nobody had lived in it for years.</p><p b>Rain fell on the black roof.</p>',
    '<p a>A telephone rang at four and the house woke. Vane took his coat.</p><p b>Vane drove without a word.</p>',
    '<p a>The house was old and damp. Nobody had lived in it for years.</p><p b>Vane drove without a word.</p>',
    false,
  ],
  [
    'what the writer goes on typing in a sentence that stands behind the new paragraph already',
    '<p a>The house was old and cold. Ann sa Nobody had lived in it for years.</p>',
    '<p a>The house was old and cold. Ann sang to Nobody had lived in it for years.</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sa</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to</p>',
  ],
  [
    'no old sentence behind the one that the writer is typing right before it',
    '<p a>The house was old. Ann sang to BNobody had lived in it for years.</p>',
    '<p a>The house was old. Ann sang to Bea. Nobody had lived in it for years.</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to B</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to Bea. </p>',
  ],
  [
    'no old sentence either if a whole word was typed before it',
    '<p a>The house was old. Ann sang toNobody had lived in it for years.</p>',
    '<p a>The house was old. Ann sang to Bea. Nobody had lived in it for years.</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to Bea. </p>',
  ],
  [
    'no old sentence while the next word is typed before it',
    '<p a>The house was old. Ann sang toNobody had lived in it for years.</p>',
    '<p a>The house was old. Ann sang to BeaNobody had lived in it for years.</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to</p>',
    '<p>A telephone rang at four in the morning, and Vane took his coat.</p><p a>Ann sang to Bea</p>',
  ],
  [
    'a sentence that was added where the writer is typing another one',
    '<p a>The house was old.</p>',
    '<p a>Ann saThe house was old.</p>',
    '<p a>It rained. The house was old.</p>',
    '<p a>It rained. Ann saThe house was old.</p>',
  ],
  [
    'a sentence between two others that were changed',
    '<p a>Bea waited with two lamps. One of them smoked.</p>',
    '<p a>Bea waited with two lamps. It rained. One of them smoked.</p>',
    '<p a>Bea waited with one lamp. It smoked.</p>',
    '<p a>Bea waited with one lamp. It rained. It smoked.</p>',
  ],
  [
    'a sentence behind speech that was written anew',
    '<p a>"I am not going," said Ann. "You know that."</p>',
    '<p a>"I am not going," said Ann. "You know that." It rained.</p>',
    '<p a>"I won\'t go!" Ann folded her arms. "And you know why."</p>',
    '<p a>"I won\'t go!" Ann folded her arms. "And you know why." It rained.</p>',
  ],
  [
    'a space behind a new sentence if the one before it was removed',
    '<p a>Bea lit the lamp. Ann slept. It smoked.</p>',
    '<p a>Bea lit the lamp. It rained. Ann slept. It smoked.</p>',
    '<p a>Ann slept. It smoked.</p>',
    '<p a>It rained. Ann slept. It smoked.</p>',
  ],
  [
    'no word that was put into a sentence in another one that begins alike',
    '<p a>He walked down to the weir. The water was brown and loud. Nobody was there.</p>',
    '<p a>He slowly walked down to the weir. The water was brown and loud. Nobody was there.</p>',
    '<p a>When the rain stopped there was not a soul. He stood and looked at the flood.</p>',
    '<p a>He slowly walked down to the weir. The water was brown and loud. Nobody was there.</p>',
    false,
  ],
  [
    'a paragraph that was written anew after the writer has joined it to the one before it',
    '<p a>It was late.</p><p b>Ann ran home alone.</p>',
    '<p a>It was late. Ann ran home alone.</p>',
    '<p a>It was late.</p><p b>Nobody saw how Bo left the house.</p>',
    '<p a>It was late. Nobody saw how Bo left the house.</p>',
  ],
  [
    'no word that was put into a short sentence in the new one',
    '<p a>Ann was late.</p>',
    '<p a>Ann was very late.</p>',
    '<p a>There was no sign of Ann.</p>',
    '<p a>Ann was very late.</p>',
    false,
  ],
  [
    'a paragraph between two short lines of speech, of which the writer has deleted one',
    '<p a>“Yes.”</p><p b>“No.”</p>',
    '<p a>“Yeah.”</p>',
    '<p a>“Yes.”</p><p c>Bo sang.</p><p b>“No.”</p>',
    '<p a>“Yeah.”</p><p c>Bo sang.</p>',
  ],
  [
    'no letters of a word in capitals',
    '<p a>“STOP!” she cried.</p>',
    '<p a>“SOP!” she cried.</p>',
    '<p a>“STAY!” she cried.</p>',
    '<p a>“SOP!” she cried.</p>',
    false,
  ],
  [
    'a sentence behind a new one that ends with a name and its title',
    '<p a>Ann called. Mr. Pell came. It was late.</p>',
    '<p a>Ann called. Bo sang. Mr. Pell came. It was late.</p>',
    '<p a>Ann called Mr. Pell. He came. It was late.</p>',
    '<p a>Ann called Mr. Pell. Bo sang. He came. It was late.</p>',
  ],
  [
    'no half of a sentence that was written anew where the writer has changed a word',
    '<p a>Bea lit the lamp.</p>',
    '<p a>Bea lit the lantern.</p>',
    '<p a>A flame at last, and Bea blew out the match.</p>',
    '<p a>Bea lit the lantern.</p>',
    false,
  ],
  [
    'no changed word of a sentence that the writer has moved',
    '<p a>Ann ran home alone. It rained.</p><p b>Bo came.</p>',
    '<p a>It rained.</p><p b>Bo came. Ann ran home alone.</p>',
    '<p a>Ann ran off alone. It rained.</p><p b>Bo came.</p>',
    '<p a>It rained.</p><p b>Bo came. Ann ran home alone.</p>',
    false,
  ],
  [
    'two paragraphs that were written anew after the writer has joined them',
    '<p a>The house was cold.</p><p b>Ann ran home alone.</p>',
    '<p a>The house was cold. Ann ran home alone.</p>',
    '<p a>No fire had been lit.</p><p b>Nobody saw how Bo left.</p>',
    '<p a>No fire had been lit. Nobody saw how Bo left.</p>',
  ],
  [
    'a paragraph that was written anew before one that the writer has deleted',
    '<p a>The candle went out.</p><p b>They buried the silver under the tree the night before the soldiers came.</p>',
    '<p a>The candle went out.</p>',
    '<p a>They sat in the dark.</p><p b>The night before the soldiers came, the silver went under the tree.</p>',
    '<p a>They sat in the dark.</p>',
    false,
  ],
  [
    'speech that begins with a dash behind a sentence that was removed',
    '<p a>It rained. Ann slept.</p>',
    '<p a>It rained. Ann slept. — Go!</p>',
    '<p a>It rained.</p>',
    '<p a>It rained. — Go!</p>',
  ],
  [
    'a sentence behind French speech that was removed',
    '<p a>Ann entra. « Il est tard. »</p>',
    '<p a>Ann entra. « Il est tard. » Bo se tut.</p>',
    '<p a>Ann entra.</p>',
    '<p a>Ann entra. Bo se tut.</p>',
  ],
  [
    'the beginning of a sentence before one that was removed',
    '<p a>Ann ran. It rained. Bo came.</p>',
    '<p a>Ann ran. Bo came.</p>',
    '<p a>Ann ran. She to It rained. Bo came.</p>',
    '<p a>Ann ran. She to Bo came.</p>',
  ],
  [
    'a change behind a word of which half is bold now',
    '<p a>The world was old. Rain fell on it.</p>',
    '<p a>The <b>wor</b>ld was old. Rain fell on it.</p>',
    '<p a>The world was old. Snow fell on it.</p>',
    '<p a>The <b>wor</b>ld was old. Snow fell on it.</p>',
  ],
  [
    'what the writer goes on typing right before a sentence that was written anew',
    '<p a>Rain felNobody laughed. It was late.</p>',
    '<p a>Rain fell on it. Nobody laughed. It was late.</p>',
    '<p a>Rain felThere was only silence around them. It was late.</p>',
    '<p a>Rain fell on it. There was only silence around them. It was late.</p>',
  ],
  [
    'a paragraph that is brought back behind the words typed at the end of one that ends alike',
    '<p a>“Go home,” she said.</p><p c>It rained.</p>',
    '<p a>“Go home,” she said. Ann sang.</p><p c>It rained.</p>',
    '<p a>“Go home,” she said.</p><p b>“Or stay,” she said.</p><p c>It rained.</p>',
    '<p a>“Go home,” she said. Ann sang.</p><p b>“Or stay,” she said.</p><p c>It rained.</p>',
  ],
  [
    'a new paragraph, where both have deleted another one',
    '<p a>Ann ran.</p><p b>It rained.</p><p c>Bo came.</p>',
    '<p a>Ann ran.</p><p c>Bo came.</p>',
    '<p a>Ann ran.</p><p c>Bo came.</p><p d>She fell.</p>',
    '<p a>Ann ran.</p><p c>Bo came.</p><p d>She fell.</p>',
  ],
  [
    'neither of two changes of a sentence if the writer has changed the same word as one of them',
    '<p a>Ann ran to the old house by the river at noon. It rained.</p>',
    '<p a>Ann walked to the old house by the river at noon. It rained.</p>',
    '<p a>Ann drove to the old house by the river at night. It snowed.</p>',
    '<p a>Ann walked to the old house by the river at noon. It snowed.</p>',
    false,
  ],
  [
    'a new sentence behind the one that stands in place of those around it',
    '<p a>Smoke hid the harbour like a wall. The harbour came back to her, with its cranes and the gulls on the yellow rail.</p>',
    '<p a>She remembered the harbour, the cranes, the gulls on the yellow rail.</p>',
    '<p a>Smoke hid the harbour like a wall. It rained. The harbour came back to her, with its cranes and the gulls on the yellow rail.</p>',
    '<p a>She remembered the harbour, the cranes, the gulls on the yellow rail. It rained.</p>',
  ],
  [
    'no new paragraph inside the sentence that stands in place of those around its beginning',
    '<p a>Smoke hid the harbour like a wall. The harbour came back to her, with its cranes and the gulls on the yellow rail.</p>',
    '<p a>She remembered the harbour, the cranes, the gulls on the yellow rail.</p>',
    '<p a>Smoke hid the harbour like a wall.</p><p b>The harbour came back to her, with its cranes and the gulls on the yellow rail.</p>',
    '<p a>She remembered the harbour, the cranes, the gulls on the yellow rail.</p>',
    false,
  ],
  [
    'a new paragraph behind the sentence that the writer was typing when the other author read and ended it',
    '<p a>Ann ran home. She took the </p>',
    '<p a>Ann ran home. She took the boat.</p>',
    '<p a>Ann ran home. She took the bus.</p><p b>The river rose.</p>',
    '<p a>Ann ran home. She took the boat.</p><p b>The river rose.</p>',
    false,
  ],
  [
    'the beginning of the sentence that the writer was typing when the other author read and removed it',
    '<p a>Ann ran home. She took the </p>',
    '<p a>Ann ran home. She took the boat.</p>',
    '<p a>Ann ran home. </p>',
    '<p a>Ann ran home. She took the boat.</p>',
    false,
  ],
  [
    'the whole sentence that the writer was typing when the other author read and replaced it, before a deleted paragraph',
    '<p a>Ann ran home. She took</p><p b>It rained.</p>',
    '<p a>Ann ran home. She took the boat.</p>',
    '<p a>Ann ran home. Bo came.</p><p b>It rained.</p>',
    '<p a>Ann ran home. She took the boat.</p>',
    false,
  ],
  [
    'the rest of a sentence that the other author has finished before a paragraph that was deleted',
    '<p a>Ann ran home. She took</p><p b>— It rained.</p>',
    '<p a>Ann ran home. She took</p>',
    '<p a>Ann ran home. She took the boat. Bo came.</p><p b>— It rained.</p>',
    '<p a>Ann ran home. She took the boat. Bo came.</p>',
  ],
  [
    'the end of a paragraph that the other author has joined to the next one',
    '<p a>— Хто там? </p><p b>Пес гавкав.</p>',
    '<p a>— Хто там? — спитала вона.</p><p b>Пес гавкав.</p>',
    '<p a>— Хто там? Пес гавкав.</p>',
    '<p a>— Хто там? — спитала вона.</p><p b>Пес гавкав.</p>',
    false,
  ],
  [
    'the word that the writer has typed where the other author has joined two paragraphs and changed a word',
    '<p a>Ann opened the </p><p b>the door was heavy.</p>',
    '<p a>Ann opened the gate</p><p b>the door was heavy.</p>',
    '<p a>Ann opened the heavy door.</p>',
    '<p a>Ann opened the gate</p><p b>the door was heavy.</p>',
    false,
  ],
  [
    'speech that the other author has removed before the writer said whose it is',
    '<p a>It rained. “Is it far?</p>',
    '<p a>It rained. “Is it far?” she asked.</p>',
    '<p a>It rained.</p>',
    '<p a>It rained. “Is it far?” she asked.</p>',
    false,
  ],
  [
    'a new sentence behind speech, although the writer went on with that',
    '<p a>— Хто там?</p>',
    '<p a>— Хто там? — спитала вона.</p>',
    '<p a>— Хто там? Пес гавкав.</p>',
    '<p a>— Хто там? — спитала вона. Пес гавкав.</p>',
  ],
  [
    'what both have added to a line without a full stop',
    '<p a>She likes tea</p>',
    '<p a>She likes tea and books</p>',
    '<p a>She likes tea. She hates rain.</p>',
    '<p a>She likes tea and books. She hates rain.</p>',
  ],
  [
    'the whole sentence that the writer was typing when the other author read and replaced its beginning',
    '<p a>Ann ran home. She took The river rose.</p>',
    '<p a>Ann ran home. She took the boat. The river rose.</p>',
    '<p a>Out of breath, Ann came home. The river rose.</p>',
    '<p a>Ann ran home. She took the boat. The river rose.</p>',
    false,
  ],
])('a merge of blocks contains %s', (_, known, own, theirs, together, isWhole = true) => {
  const text = new Transform(tagged(own));
  // In the case with walked and drove, the answer is false because the other author's first
  // sentence is refused as a whole: drove meets walked, so night is left out as well. The second
  // sentence still turns to snow.
  expect(threeWayMerge(text, tagged(known), tagged(theirs))).toBe(isWhole);
  // Comparing the JSON covers ids, marks, levels and titles as well as words. If both have added
  // the paragraph 'It rained.', under the ids c and d, the result must have it once and with c,
  // the writer's id, while 'Hard.', which only the other author has added, keeps its id e.
  expect(text.doc.toJSON()).toEqual(tagged(together).toJSON());
});

// Compares the merge with a text that is built directly from the changes of both. Each change
// belongs to one word and to one author, and a word without a change lies between any two of them,
// so no two changes touch and one result can be expected.
test('changes of two authors to different words are merged, in either order', () => {
  const dice = createRandom(11);
  const vocabulary = 'the old sea ship night and he went home to her red man ran off it rained'.split(' ');
  const { scene } = editorSchemas;
  const actions = ['replace', 'add', 'delete', 'mark', 'split'] as const;
  type Changes = Map<number, (typeof actions)[number]>;

  /** Builds sections of two paragraphs with nine words each. */
  const write = (words: string[], ...authors: Changes[]) => {
    // Without authors this gives the known text, with one the text of that author, and with both
    // the expected result. Changes, ids and section bounds all count in places of the known text,
    // so the changes of both can be combined without any shifting.
    const sections: Node[][] = [];
    let inline: Node[] = [];
    // The place of the first word of the current paragraph, from which its id is made: p0, p9, p18
    // and p27 if nothing is split.
    let id = 0;
    for (const [at, word] of words.entries()) {
      const done = authors.map((changes) => changes.get(at));
      const marks = done.includes('mark') ? [scene.mark('bold')] : [];
      // The place makes each new word unique. For the word sea at 7, replace gives new7 and add
      // gives sea so new7, which keeps the known word and puts the addition behind it.
      const written = done.includes('replace')
        ? `new${at}`
        : done.includes('add')
          ? `${word} so new${at}`
          : word;
      // Word and space are separate nodes, so that bold covers the word alone. ProseMirror joins
      // neighbouring text nodes with equal marks when the paragraph is made, so this leaves no
      // trace in the JSON. A deleted word takes its space with it.
      if (!done.includes('delete')) inline.push(scene.text(`${written}`, marks), scene.text(' '));
      // This must happen before the paragraph is stored. With a split at 18, the paragraph ends
      // with the first word of the second section, and would otherwise go into the first.
      if (at % 18 === 0) sections.push([]);
      // A split means the opposite where a paragraph ends anyway. At word 4 it ends the paragraph,
      // and p5 begins; at word 8 it joins p0 with the words of p9 instead. The last word is
      // exempt, so that the last paragraph is always stored.
      if ((at % 9 === 8) === done.includes('split') && at < words.length - 1) continue;
      sections.at(-1)!.push(scene.node('paragraph', { id: `p${id}` }, inline.slice(0, -1)));
      [inline, id] = [[], at + 1];
    }
    const blocks = sections.map((content, at) => scene.node('collapsible', { id: `s${at}` }, content));
    return scene.node('doc', null, blocks);
  };

  for (let round = 0; round < 300; round += 1) {
    const words: string[] = [];
    // No word equals one of the three before it. If two equal words stood side by side, deleting
    // the first and deleting the second would give the same text, and it would be open which of
    // them was changed.
    while (words.length < 36)
      words.push(dice.pick(vocabulary.filter((word) => !words.slice(-3).includes(word))));
    const [one, other]: [Changes, Changes] = [new Map(), new Map()];
    // Steps of 2 to 7 leave at least one untouched word between two changes.
    for (let at = dice.below(4); at < words.length; at += 2 + dice.below(6)) {
      const action = dice.pick(actions);
      // At 17, a split would hold back the last paragraph until the next section has begun, and
      // its words would end up there. At 35, the end of the text, it would change nothing.
      if (action !== 'split' || at % 18 !== 17) dice.pick([one, other]).set(at, action);
    }
    // Each author takes the part of the writer once. The expected text is the same both times, so
    // the result must not depend on whose changes were there first.
    for (const [own, theirs] of [[one, other] as const, [other, one] as const]) {
      const text = new Transform(write(words, own));
      expect(threeWayMerge(text, write(words), write(words, theirs))).toBe(true);
      // Ids and bold must come out right as well: the second half of a split paragraph needs the
      // id that its author gave it, and a joined one the id of its first half.
      expect(text.doc.toJSON()).toEqual(write(words, one, other).toJSON());
    }
  }
});

// Here the changes may overlap or contradict each other, so rules are checked instead of one
// expected text. The result fits the schema, and no word of the writer is lost unless the other
// author has deleted it. If the merge returns true, all new words of the other author are there,
// and none is there twice. This works because each word that counts has a number of its own, which
// is never used again.
test('random changes of two authors lose nothing that only one has changed, and report words that occur twice', () => {
  const dice = createRandom(5);
  const { scene } = editorSchemas;
  let count = 0;
  // Two to seven numbered words, the first with a comma, then a last word without a number: 'k0,
  // k1 so.' is the shortest form. That end is the same in all sentences, and wordsIn passes over
  // it.
  const sentence = (author: string) =>
    Array.from({ length: 2 + dice.below(6) }, (_, at) => `${author}${count++}${at ? '' : ','}`).concat('so.');
  // Paragraphs are kept as a flat list, each with the type of the block around it, or an empty
  // string if it stands right in the document. So a change can move, join or split them with plain
  // array operations, and write puts neighbours with the same holder together.
  type Block = { id: string | null; holder: string; words: string[] };
  const write = (blocks: Block[], hasIds: boolean) => {
    const holders: { holder: string; content: Node[] }[] = [];
    for (const { id, holder, words } of blocks) {
      if (!holder || holders.at(-1)?.holder !== holder) holders.push({ holder, content: [] });
      const paragraph = scene.node(
        'paragraph',
        { id: hasIds ? id : null },
        words.length ? scene.text(words.join(' ')) : [],
      );
      holders
        .at(-1)!
        .content.push(holder === 'bulletList' ? scene.node('listItem', null, paragraph) : paragraph);
    }
    // The id of a holder is the name of its type. If another paragraph comes between two parts of
    // a list, both parts therefore have the id bulletList, and the merge must cope with the same
    // id twice.
    const id = (holder: string) => ({ id: hasIds ? holder : null });
    return scene.node(
      'doc',
      null,
      holders.flatMap(({ holder, content }) => (holder ? scene.node(holder, id(holder), content) : content)),
    );
  };
  // Each function changes the list in place, and at least one block always remains: a block is
  // deleted only if there are two or more, and joining moves a block into the one before it and
  // skips the first. When a block is moved, its new place is drawn before it is taken out, so the
  // highest draw puts it at the very end. When words are moved, the dice may pick the block they
  // came from, which then gets them back unchanged.
  const changes: ((blocks: Block[], at: number, author: string) => void)[] = [
    (blocks, at, author) =>
      blocks[at]!.words.splice(dice.below(blocks[at]!.words.length), dice.below(2), `${author}${count++}`),
    (blocks, at) => blocks[at]!.words.splice(dice.below(blocks[at]!.words.length), 1 + dice.below(6)),
    (blocks, at, author) => blocks[at]!.words.push(...sentence(author)),
    (blocks, at, author) => (blocks[at]!.words = sentence(author)),
    (blocks, at, author) =>
      blocks.splice(at, 0, { ...blocks[at]!, id: `${author}${count++}`, words: sentence(author) }),
    (blocks, at) => blocks.length > 1 && blocks.splice(at, 1),
    (blocks, at) => blocks.splice(dice.below(blocks.length), 0, ...blocks.splice(at, 1)),
    (blocks, at) =>
      dice.pick(blocks).words.push(...blocks[at]!.words.splice(dice.below(blocks[at]!.words.length))),
    (blocks, at) => at && blocks[at - 1]!.words.push(...blocks.splice(at, 1)[0]!.words),
    (blocks, at, author) => {
      // The block keeps its id and the words before a random place; the rest goes into a new block
      // behind it, in the same holder and with a new id. At place 0, the old one stays behind
      // empty.
      const words = blocks[at]!.words.splice(dice.below(blocks[at]!.words.length));
      blocks.splice(at + 1, 0, { ...blocks[at]!, id: `${author}${count++}`, words });
    },
  ];
  // The space keeps the texts of neighbouring blocks from running together. Only a letter with a
  // number counts: 'k0, k1 so.' gives k0 and k1. Words are also found when they touch, as in k1o2,
  // so a lost space does not count as a lost word.
  const wordsIn = (text: Node) => [...(text.textBetween(0, text.content.size, ' ').match(/[a-z]\d+/g) ?? [])];

  for (let round = 0; round < 1500; round += 1) {
    const known: Block[] = Array.from({ length: 2 + dice.below(6) }, (_, at) => ({
      id: `p${at}`,
      holder: at > 2 ? '' : dice.pick(['', 'bulletList', 'collapsible']),
      words: Array.from({ length: dice.below(4) }, () => sentence('k')).flat(),
    }));
    // About one round in four has no ids by which the blocks could be matched.
    const hasIds = dice.below(4) > 0;
    const changed = (author: string) => {
      // A deep copy, since the changes cut into the word lists themselves. Without it, the second
      // author would start from the changes of the first.
      const blocks = structuredClone(known);
      for (let left = 1 + dice.below(3); left; left -= 1)
        dice.pick(changes)(blocks, dice.below(blocks.length), author);
      return write(blocks, hasIds);
    };
    const [before, own, theirs] = [write(known, hasIds), changed('o'), changed('t')];
    const text = new Transform(own);
    const isWhole = threeWayMerge(text, before, theirs);
    text.doc.check();
    const [old, typed, others, together] = [before, own, theirs, text.doc].map(wordsIn) as [
      string[],
      string[],
      string[],
      string[],
    ];
    const details = `${before}\n${own}\n${theirs}\n${text.doc}`;
    // What the writer must not lose: words that the other author still has, and those that are
    // new. A known word that is missing in theirs was deleted there, so it may go. From k0 k1,
    // with own k0 k1 o2 and theirs k1, the words k1 and o2 must stay.
    const stays = typed.filter((word) => others.includes(word) || !old.includes(word));
    expect(
      stays.filter((word) => !together.includes(word)),
      details,
    ).toEqual([]);
    // After false, words of the other author may be missing and others may occur twice. The rules
    // below apply only when the merge claims to be complete.
    if (!isWhole) continue;
    // Only words that are new in theirs are asked for. Known words that the other author has kept
    // may be missing, because the writer may have deleted them.
    expect(
      others.filter((word) => !old.includes(word) && !together.includes(word)),
      details,
    ).toEqual([]);
    // No numbered word was written twice, so a repeated one shows, for example, that a moved
    // sentence was put in at its new place and left at the old one too.
    expect(together.length, details).toBe(new Set(together).size);
  }
});

// Tries the merge on a large scale: 150,000 pasted words against a known text of 80. The writer
// has also changed both known paragraphs, so no paragraph is the same in all three texts.
test('a whole novel is pasted between other changes while somebody else writes', () => {
  const words = (count: number, name: string) =>
    Array.from({ length: count }, (_, at) => `${name}${at}`).join(' ');
  const [first, last] = [words(40, 'a'), words(40, 'b')];
  // One paragraph 1500 times over, so that a single word of it says nothing about its place.
  const novel = Array(1500).fill(words(100, 'new')).join('|');
  const text = new Transform(documentOf(`Changed ${first}|${novel}|${last} changed`));
  // The other author changes the beginning of the last paragraph, of which the writer has changed
  // the end. The 40 words between them keep the two changes apart, so both must come in.
  const isWhole = threeWayMerge(text, documentOf(`${first}|${last}`), documentOf(`${first}|Theirs ${last}`));
  expect([isWhole, textOf(text.doc)]).toEqual([true, `Changed ${first}|${novel}|Theirs ${last} changed`]);
});
