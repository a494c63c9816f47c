/*
 * Checks how corrections are written into a document, which words are marked, how suggestions fit
 * their surroundings and where the card goes. Most cases build a one-paragraph ProseMirror
 * document without a mounted editor. Square brackets in the sample strings mark the range under
 * test and are removed before the text enters the document. Positions count from 1 inside the
 * paragraph, because its opening takes position 0, so each string index needs one added.
 */
import { type Editor, getSchema } from '@tiptap/core';
import { EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';
import { expect, test } from 'vitest';
import { buildEditorExtensions } from '../editor/extensions';
import { rectAt, rectsIntersect } from '../editor/popover-placement';
import { misspeltIn, Spellcheck, spellcheckKey } from '../editor/spelling-marks';
import { placeCard } from './card-placement';
import { replaceFindings, widenGrammarReplacementRange } from './replace-findings';
import { resolveNovelSpellcheckSettings } from './spellcheck-settings';
import { type SpellingItem, suggestionsInPlace } from './writing-check-items';

const schema = getSchema(buildEditorExtensions({}));

// A removed word takes one neighbouring space with it, so that neither a double space nor a space
// before a full stop remains. A marked space or hyphen goes alone: "sit  down" loses one of its
// two spaces, and "well-known" closes up.
test.each([
  ['a [very] big', 'a big'],
  ['a [very].', 'a.'],
  ['([very] big', '(big'],
  ['[very] big', 'big'],
  ['so [very]', 'so'],
  ['sit [ ]down', 'sit down'],
  ['well[-]known', 'wellknown'],
])('after removing the marked text, "%s" reads "%s"', (marked, left) => {
  // In "a [very] big" the bracket has index 2, so the word starts at position 3. The end needs no
  // addition, since the removed opening bracket makes up for the paragraph's opening: index 7 is
  // position 7.
  const from = marked.indexOf('[') + 1;
  const to = marked.indexOf(']');
  const words = schema.text(marked.replace(/[[\]]/g, ''));
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [words])]);
  const range = widenGrammarReplacementRange(doc, from, to, '');
  const [before, after] = [doc.textBetween(0, range.from), doc.textBetween(range.to, doc.content.size)];
  expect(before + range.replacement + after).toBe(left);
});

/** The editor's state after a correction. */
function correct(state: EditorState, changes: Parameters<typeof replaceFindings>[1]): EditorState {
  const view = {
    state,
    dispatch(tr: Transaction) {
      view.state = view.state.apply(tr);
    },
  };
  replaceFindings({ view } as unknown as Editor, changes);
  return view.state;
}

// Asterisks switch italics on and off and may lie across the brackets. The rows cover punctuation
// at the edge of a mark, a word that is partly italic, and words that change their order or
// number.
test.each([
  ['by the river[,*Thames]*', ', Thames', 'by the river, *Thames*'],
  ['he *[left* ,]', 'left,', 'he *left*,'],
  ['did not *[no]* it', 'know', 'did not *know* it'],
  ['[*T*eh] boat', 'The', '*The* boat'],
  ['[*Me* and my friend] left', 'My friend and I', '*My* friend and *I* left'],
  ['[Me and my *friend*] left', 'My friend and I', 'My *friend* and I left'],
  ['[Me and *my friend*] left', 'My friend and I', 'My *friend* and I left'],
  ['[never ,*never*] again', 'never, never', 'never, *never* again'],
])('after the correction of %s to "%s", the same words are in italics', (marked, text, corrected) => {
  // After the split, parts with an odd index are italic: "*T*eh boat" gives "", "T" and "eh boat".
  // Empty parts are dropped, since ProseMirror refuses empty text nodes.
  const words = marked
    .replace(/[[\]]/g, '')
    .split('*')
    .flatMap((part, index) => (part ? schema.text(part, index % 2 ? [schema.mark('italic')] : []) : []));
  const doc = schema.node('doc', null, [schema.node('paragraph', null, words)]);
  // Asterisks take no position in the document, so they go before anything is measured. For the
  // first row, 12 characters precede the bracket and ",Thames" has 7, which gives the range 13 to
  // 20.
  const [before, found] = marked.replaceAll('*', '').split(/[[\]]/) as [string, string];
  const from = before.length + 1;
  const state = correct(EditorState.create({ doc }), [{ from, to: from + found.length, text }]);
  // ProseMirror joins neighbouring text with equal marks, so each italic stretch comes back within
  // a single pair of asterisks.
  const written = state.doc.firstChild!.children.map(({ text, marks }) =>
    marks.length ? `*${text}*` : text,
  );
  expect(written.join('')).toBe(corrected);
});

test('a corrected word at the end of a text that a model has written can still be discarded with it', () => {
  const marks = [schema.mark('aiInteraction', { callId: 'a' })];
  const words = [schema.text('It rained, '), schema.text('definately', marks)];
  const doc = schema.node('doc', null, [schema.node('paragraph', null, words)]);
  // The first text has 11 characters, so the word fills 12 to 22 and ends with the paragraph. The
  // new word must carry the same mark with the same call id.
  const state = correct(EditorState.create({ doc }), [{ from: 12, to: 22, text: 'definitely' }]);
  expect(state.doc.firstChild!.lastChild).toMatchObject({ text: 'definitely', marks });
});

test('after several corrections, the words that F7 had selected are no longer selected', () => {
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [schema.text('its late, its dark')])]);
  const selection = TextSelection.create(doc, 1, 4);
  // Both ranges refer to the document before any correction. The first replacement makes the text
  // one character longer, yet the second range is still given as 11 to 14.
  const state = correct(EditorState.create({ doc, selection }), [
    { from: 1, to: 4, text: 'it’s' },
    { from: 11, to: 14, text: 'it’s' },
  ]);
  // Typing replaces a selection. The exclamation mark lands after the first word only if the
  // selection has collapsed to its end; otherwise it would overwrite the correction.
  expect(state.apply(state.tr.insertText('!')).doc.textContent).toBe('it’s! late, it’s dark');
});

test('only words reported by a check are marked, and not "constructor"', () => {
  const words = schema.text('Teh constructor wrote teh plan');
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [words])]);
  // The extension method runs with an empty object as its `this`, so the plugins are made without
  // an editor.
  const plugins = Spellcheck.config.addProseMirrorPlugins!.call({} as never);
  const state = EditorState.create({ doc, plugins });
  // Every plain object inherits a `constructor` property, so a lookup that ignores ownership would
  // report that word as misspelt. The key is in lower case, and "Teh" must still be found through
  // it.
  const source = { teh: { word: 'teh', normalizedWord: 'teh', suggestions: ['the'] } };
  const checked = state.apply(state.tr.setMeta(spellcheckKey, { source }));
  expect(misspeltIn(checked).map(({ word }) => word)).toEqual(['Teh', 'teh']);
});

// With "consistent", the most frequent apostrophe within words wins: two curly against one
// straight in the first row. A text without any leaves the suggestion's own. "typewriter"
// overrules the curly one in the last row.
test.each([
  ["It’s late and I shoudn’t, but it's fun.", 'consistent', 'shouldn’t'],
  ["It's late and I shoudnt.", 'consistent', "shouldn't"],
  ['I shoudnt.', 'consistent', "shouldn't"],
  ['It’s late and I shoudnt.', 'typewriter', "shouldn't"],
] as const)('in "%s" (%s) the word becomes %s', (text, apostrophePolicy, expected) => {
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [schema.text(text)])]);
  // The pattern must end in a word character, so a comma or full stop after the word stays outside
  // the range.
  const [word] = /shoud\S*\w/.exec(text)!;
  const from = text.indexOf(word) + 1;
  const item: SpellingItem = {
    type: 'spelling',
    from,
    to: from + word.length,
    text: word,
    suggestions: ["shouldn't"],
  };
  const settings = { ...resolveNovelSpellcheckSettings(null), apostrophePolicy };
  expect(suggestionsInPlace(item, doc, settings)).toEqual([expected]);
});

// The suggestion already is the expected mark, so these rows check that the angular style leaves
// it alone: « for an outer quotation, „ and “ for one inside an open «.
test.each([
  ['Вона читала ["]Тінь".', '«'],
  ['«Я читала ["]Тінь"», — сказала вона.', '„'],
  ['«Я читала "Тінь["]», — сказала вона.', '“'],
])('in %s the marked quotation mark becomes %s', (marked, expected) => {
  const from = marked.indexOf('[') + 1;
  const words = schema.text(marked.replace(/[[\]]/g, ''));
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [words])]);
  const item: SpellingItem = { type: 'spelling', from, to: from + 1, text: '"', suggestions: [expected] };
  const settings = { ...resolveNovelSpellcheckSettings(null), quoteStyle: 'angular' as const };
  expect(suggestionsInPlace(item, doc, settings)).toEqual([expected]);
});

const card = { width: 380, height: 300 };
// The expected places leave 10 pixels between card and words: 200 + 20 + 10 = 230 below, 700 - 10
// - 300 = 390 above, 20 + 40 + 10 = 70 beside. In the last row the card starts at 170 and must end
// at 392, which leaves a height of 222.
test.each([
  ['below its words', rectAt(500, 200, 40, 20), { width: 1300, height: 800 }, { x: 500, y: 230 }],
  ['above them at the lower edge', rectAt(500, 700, 40, 20), { width: 1300, height: 800 }, { y: 390 }],
  ['within the right edge', rectAt(1250, 200, 40, 20), { width: 1300, height: 800 }, { x: 910, y: 230 }],
  ['beside them in a low window', rectAt(20, 150, 40, 20), { width: 1300, height: 320 }, { x: 70 }],
  ['smaller where there is no room', rectAt(20, 100, 350, 60), { width: 400, height: 400 }, { height: 222 }],
])('a card is placed %s', (_, anchor, viewport, expected) => {
  const place = placeCard(anchor, card, viewport);
  expect(place).toMatchObject(expected);
  // These hold for every row, whichever side is chosen: the card never covers its words and keeps
  // 8 pixels from the upper and lower edges.
  expect(rectsIntersect(place, anchor)).toBe(false);
  expect(place.bottom).toBeLessThanOrEqual(viewport.height - 8);
  expect(place.top).toBeGreaterThanOrEqual(8);
});
