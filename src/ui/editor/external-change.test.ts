/*
 * Checks that an outside change to a document leaves the caret or the selected words where the
 * writer had them. `read` turns a one-line notation into an editor state, and `write` turns a
 * state back into the same notation, so each row of the table is a text before and a text after.
 * The row's change runs through `replaceChangedParts` inside `externalChange`, and the result is
 * compared as a string. A separate test builds its documents from plain text, whose blocks have no
 * ids of their own.
 */
import { EditorState, TextSelection } from '@tiptap/pm/state';
import { expect, test } from 'vitest';
import { withBlockIds } from '#shared/documents/block-ids';
import { editorSchemas } from '#shared/documents/editor-schema';
import { type DocumentNode, type EditorDocument, plainTextToDoc } from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import { externalChange } from './pending-text-plugin';

/** Reads lines such as "a: It rained.", or "a- It rained." for a list item. "^" is the caret; "[" and "]" enclose selected words. */
function read(text: string): EditorState {
  const blocks: DocumentNode[] = [];
  for (const line of text.split(' / ')) {
    // The id is a single character and the words start at the fourth: "b- It rained." gives id "b"
    // and "It rained.".
    const [words, attrs] = [line.slice(3), { id: line[0] }];
    // ProseMirror refuses empty text nodes, so a block without words gets no content at all.
    const paragraph = { type: 'paragraph', attrs, content: words ? [{ type: 'text', text: words }] : [] };
    const isItem = line[1] === '-';
    // Items that follow one another share a list; a plain paragraph between them makes the next
    // item start a new one.
    if (isItem && blocks.at(-1)?.type !== 'bulletList')
      blocks.push({ type: 'bulletList', attrs: { id: 'list' }, content: [] });
    if (isItem) blocks.at(-1)!.content!.push({ type: 'listItem', attrs, content: [paragraph] });
    else blocks.push(paragraph);
  }
  const { tr } = EditorState.create({
    doc: editorSchemas.scene.nodeFromJSON({ type: 'doc', content: blocks }),
  });
  // The signs are looked up and deleted one after the other in the same transaction, so each place
  // already allows for the signs removed before it. In "a: The [boat] sank." the "[" is found at
  // 5, and once it is gone the "]" is found at 9, which selects exactly "boat".
  const places = ['^', '[', ']'].flatMap((sign) => {
    // Zero can mean "not found", because text inside a block starts at position 1 or later. Such a
    // sign is dropped from the list.
    let place = 0;
    tr.doc.descendants(({ text = '' }, position) => {
      if (text.includes(sign)) place = position + text.indexOf(sign);
    });
    if (place) tr.delete(place, place + 1);
    return place || [];
  });
  // With "^" there is one place, which serves as both ends and gives a caret. With brackets, "["
  // is the anchor and "]" the head.
  const selection = TextSelection.create(tr.doc, places[0]!, places.at(-1));
  return EditorState.create({ doc: tr.doc, selection });
}

/**
 * The reverse of `read`. Ids and list membership come out with the words, so a block that was
 * moved, joined or put in a list shows up in the comparison. The id of the list itself is not
 * written.
 */
function write({ tr, selection: { from, to, empty } }: EditorState): string {
  // The closing bracket goes in first: inserting at `from` would shift `to`.
  if (empty) tr.insertText('^', from);
  else tr.insertText(']', to).insertText('[', from);
  const lines: string[] = [];
  tr.doc.descendants((block, _, parent) => {
    if (block.isTextblock)
      lines.push(`${block.attrs.id}${parent === tr.doc ? ':' : '-'} ${block.textContent}`);
  });
  return lines.join(' / ');
}

test.each([
  [
    'corrects a word that stands in two paragraphs',
    'a: It was late. / b: It was^ cold.',
    'a: It was late. / b: It felt^ cold.',
  ],
  [
    'removes the word before the caret',
    'a: She said softly^ that it rained.',
    'a: She said^ that it rained.',
  ],
  [
    'adds a sentence behind one that stands twice',
    'a: He nodded. / b: He nodded.^',
    'a: He nodded. / b: He nodded.^ She ran.',
  ],
  [
    'corrects the last word, and adds a paragraph',
    'a: The boat was old.^',
    'a: The boat was new.^ / b: Ann ran.',
  ],
  [
    'puts the paragraph first, and corrects it',
    'a: Ann ran. / b: Ann ran. It was^ cold.',
    'b: Bo ran. It was^ cold. / a: Ann ran.',
  ],
  [
    'puts the paragraph before the previous one, and joins both',
    'a: Ann ran. / b: It rained.^',
    'b: It rained.^ Ann ran.',
  ],
  ['moves an empty paragraph', 'a: Ann ran. / b: ^ / c: Bo slept.', 'c: Bo slept. / a: Ann ran. / b: ^'],
  [
    'puts the items of a list in another order',
    'a- Ann ran. / b- ^ / c- Bo slept.',
    'b- ^ / c- Bo slept. / a- Ann ran.',
  ],
  [
    'removes one of two list items that are the same, and adds a paragraph',
    'a- Ann ran. / b- Ann ran.^ / c- Bo slept.',
    'b- Ann ran.^ / c- Bo slept. / d: It rained.',
  ],
  [
    'turns the paragraph into a list item',
    'a: Ann ran. / b: It rained^ again.',
    'a: Ann ran. / b- It rained^ again.',
  ],
  ['adds a word that begins alike before the selected one', 'a: The [boat] sank.', 'a: The big [boat] sank.'],
  ['adds words behind the selected one', 'a: It was [warm].', 'a: It was [warm] and late.'],
  ['removes the last selected words', 'a: It was [warm and late] again.', 'a: It was [warm] again.'],
  ['removes the first selected words', 'a: It was [blue and warm].', 'a: It was [warm].'],
  [
    'corrects the selected word, and uses the old one further down',
    'a: Then [Bo] left.',
    'a: Then [Tom] left. / b: Bo came back.',
  ],
  [
    'takes the paragraph of a selected word that stands twice out of a list',
    'a- Ann ran. / b- It [was] late. / c: It was cold.',
    'a- Ann ran. / c: It was cold. / b: It [was] late.',
  ],
  [
    'moves a paragraph between the selected words',
    'a: Ann [ran. / b: It] rained. / c: Bo slept.',
    'a: Ann ran. / c: Bo slept. / b: It^ rained.',
  ],
  [
    'moves a sentence between the selected words',
    'a: Ann [ran. / b: It] rained. / c: Bo slept. Nobody heard him. He woke.',
    'a: Ann ran. Nobody heard him. / b: It^ rained. / c: Bo slept. He woke.',
  ],
  [
    'changes the order of the selected paragraphs',
    'a: [Ann ran. / b: It rained. / c: Bo slept.]',
    'c: [Bo slept. / a: Ann ran. / b: It rained.]',
  ],
  [
    'moves the sentence to another paragraph, and corrects it',
    'a: Ann ran home. It rained all^ night. / b: Bo slept.',
    'a: Ann ran home. / b: Bo slept. It rained all^ day.',
  ],
  [
    'joins two paragraphs, between which it does not see another one',
    'a: Ann ran. / b: Bo slept. / c: It^ rained.',
    'a: Ann ran. It^ rained. / b: Bo slept.',
  ],
  [
    'joins the paragraphs of the selected words',
    'a: Ann [ran. / b: It was] late.',
    'a: Ann [ran. It was] late.',
  ],
])('the caret and the selected words stay where they are when a chat %s', (_, before, after) => {
  const state = read(before);
  // `read` has taken the signs out of the expected text, so the change carries only words and
  // blocks. Where the caret should end up is known to the comparison alone.
  const next = state.apply(externalChange(state, (tr) => replaceChangedParts(tr, read(after).doc)));
  expect(write(next)).toBe(after);
});

// The two equal lines differ only by their place and block id, so words alone cannot tell which
// one holds the caret.
test('the caret stays in its line of a dialogue that no editor has saved when a chat removes an equal one', () => {
  const open = (text: EditorDocument) => editorSchemas.scene.nodeFromJSON(withBlockIds(text));
  const stored = plainTextToDoc('No.\n\nAnn left.\n\nNo.');
  const doc = open(stored);
  const state = EditorState.create({ doc, selection: TextSelection.atEnd(doc) });
  // A tool of the chat reads the stored text too. What it adds has no ids.
  const [, ...kept] = withBlockIds(stored).content;
  // The first "No." gives way to "Why?" and a new "No.", while the later blocks keep the ids they
  // were given.
  const changed = open({ type: 'doc', content: [...plainTextToDoc('Why?\n\nNo.').content, ...kept] });
  const next = state.apply(externalChange(state, (tr) => replaceChangedParts(tr, changed)));
  expect(next.selection.eq(TextSelection.atEnd(next.doc))).toBe(true);
  // Node equality includes attributes, so the block ids must match too, not just the words.
  expect(next.doc.eq(changed)).toBe(true);
});
