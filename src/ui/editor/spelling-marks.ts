import type { Node } from '@tiptap/pm/model';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import { Decoration } from '@tiptap/pm/view';
import type { WordSuggestion } from '#shared/records/textcheck';
import type { DocumentRange } from './transactions';
import { markViewportText, type ViewportMarks } from './viewport-marks';

/** The misspelt words of a check, by their lower-case form. */
export type MisspeltWords = Readonly<Record<string, WordSuggestion>>;

/** A misspelt word in the document. */
export interface SpellcheckFinding extends DocumentRange {
  /** The word as it is written there. */
  word: string;
  /** The result of the check for this word. */
  entry: WordSuggestion;
}

export const spellcheckKey = new PluginKey<ViewportMarks<MisspeltWords>>('spellcheck');

/** Underlines every occurrence of the misspelt words, also those typed after the check. */
export const Spellcheck = markViewportText('spellcheck', spellcheckKey, {
  start: (): MisspeltWords => ({}),
  find: (doc, words, range) => findMisspelt(doc, words, range).map(mark),
});

const mark = ({ from, to, word }: SpellcheckFinding) =>
  Decoration.inline(from, to, {
    class: 'spellcheck-misspelled',
    'data-spellcheck-word': word,
    'data-spellcheck-from': String(from),
    'data-spellcheck-to': String(to),
  });

/** All misspelt words of an editor, also those far from the screen. */
export const misspeltIn = (state: EditorState): SpellcheckFinding[] =>
  findMisspelt(state.doc, spellcheckKey.getState(state)?.source ?? {}, {
    from: 0,
    to: state.doc.content.size,
  });

/** Splits a text into words like the checks, but fast enough for every key. */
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
      const key = word.toLowerCase();
      // `hasOwn`, because "constructor" is a member of every object.
      const entry = Object.hasOwn(words, key) ? words[key] : undefined;
      // A name is listed in lower case too: "paris" is misspelt, and "Paris" is a suggestion for it.
      if (entry && !entry.suggestions.includes(word)) found.push({ from: start, to: end, word, entry });
    }
    return false;
  });
  return found;
}
