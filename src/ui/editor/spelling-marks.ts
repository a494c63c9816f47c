import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import { Decoration } from '@tiptap/pm/view';
import type { WordSuggestion } from '#shared/records/textcheck';
import { markNearText, type NearMarks } from './near-marks';
import type { DocumentRange } from './transactions';

/** The misspelt words of a check, by their lower-case form. */
export type MisspeltWords = Readonly<Record<string, WordSuggestion>>;

/** One place where a misspelt word stands. */
export interface SpellcheckFinding extends DocumentRange {
  /** As it is written there. */
  word: string;
  /** What the check said of it, wherever it has read the word first. */
  entry: WordSuggestion;
}

export const spellcheckKey = new PluginKey<NearMarks<MisspeltWords>>('spellcheck');

/** Marks the words that a check found misspelt, wherever they stand: also where they were typed after it. */
export const Spellcheck = Extension.create({
  name: 'spellcheck',

  addProseMirrorPlugins: () => [
    markNearText(spellcheckKey, {
      start: (): MisspeltWords => ({}),
      find: (doc, words, range) => findMisspelt(doc, words, range).map(mark),
    }),
  ],
});

const mark = ({ from, to, word }: SpellcheckFinding) =>
  Decoration.inline(from, to, {
    class: 'spellcheck-misspelled',
    'data-spellcheck-word': word,
    'data-spellcheck-from': String(from),
    'data-spellcheck-to': String(to),
  });

/** All that is misspelt in an editor, near the screen or not. */
export const misspeltIn = (state: EditorState): SpellcheckFinding[] =>
  findMisspelt(state.doc, spellcheckKey.getState(state)?.source ?? {}, {
    from: 0,
    to: state.doc.content.size,
  });

/** As the checks split a text into words, but quick enough for every key. */
const wordPattern = /[\p{L}\p{M}]+(?:['’][\p{L}\p{M}]+)*/gu;

function findMisspelt(doc: Node, words: MisspeltWords, range: DocumentRange): SpellcheckFinding[] {
  const found: SpellcheckFinding[] = [];
  if (!Object.keys(words).length) return found;
  const from = Math.max(range.from - 1, 0);
  const to = Math.min(range.to + 1, doc.content.size);
  doc.nodesBetween(from, to, (block, position) => {
    if (!block.isTextblock) return true;
    const text = block.textBetween(0, block.content.size, undefined, '\n');
    for (const { 0: word, index } of text.matchAll(wordPattern)) {
      const start = position + 1 + index;
      const end = start + word.length;
      if (end < range.from || start > range.to || word.length < 2) continue;
      const known = word.toLowerCase();
      // "constructor" is a word, too.
      const entry = Object.hasOwn(words, known) ? words[known] : undefined;
      if (entry && !entry.suggestions.includes(word)) found.push({ from: start, to: end, word, entry });
    }
    return false;
  });
  return found;
}
