import type { Node } from '@tiptap/pm/model';
import { Plugin, type PluginKey, type Transaction } from '@tiptap/pm/state';
import { type Decoration, DecorationSet } from '@tiptap/pm/view';
import { isNearTextNews, nearTextOf } from './near-text';
import { changedRanges, type DocumentRange } from './transactions';

export interface NearMarks<Source> {
  /** The marks are made from it. A new one comes as transaction metadata: `{ source }`. */
  source: Source;
  decorations: DecorationSet;
}

interface Marking<Source> {
  start: () => Source;
  /** Marks for all that overlaps or touches the range. */
  find: (doc: Node, source: Source, range: DocumentRange) => Decoration[];
  /** Takes a source that knows places in the text along with a change of it. */
  follow?: (source: Source, transaction: Transaction, changed: readonly DocumentRange[]) => Source;
}

/** Marks what is near the screen. After that only the text around each change is looked at again. */
export function markNearText<Source>(
  key: PluginKey<NearMarks<Source>>,
  { start, find, follow }: Marking<Source>,
): Plugin<NearMarks<Source>> {
  return new Plugin<NearMarks<Source>>({
    key,
    state: {
      init: () => ({ source: start(), decorations: DecorationSet.empty }),
      apply(transaction, previous, _, state) {
        const { doc, docChanged } = transaction;
        const news: { source: Source } | undefined = transaction.getMeta(key);
        if (news || isNearTextNews(transaction)) {
          const { source } = news ?? previous;
          return { source, decorations: DecorationSet.create(doc, find(doc, source, nearTextOf(state))) };
        }
        if (!docChanged) return previous;
        const changed = changedRanges(transaction);
        const source = follow ? follow(previous.source, transaction, changed) : previous.source;
        let decorations = previous.decorations.map(transaction.mapping, doc);
        for (const range of changed) {
          const found = find(doc, source, range);
          decorations = withoutThoseIn(range, decorations, doc);
          if (found.length) decorations = decorations.add(doc, found);
        }
        return { source, decorations };
      },
    },
    props: {
      decorations: (state) => key.getState(state)?.decorations,
    },
  });
}

function withoutThoseIn({ from, to }: DocumentRange, decorations: DecorationSet, doc: Node): DecorationSet {
  const outdated = decorations.find(from, to);
  if (!outdated.length) return decorations;
  const others = decorations.remove(outdated);
  if (!others.find(from, to).length) return others;
  // Around text that was wrapped or lifted the set may look for a decoration where it does not keep it.
  const kept = decorations.find().filter((decoration) => decoration.to < from || decoration.from > to);
  return DecorationSet.create(doc, kept);
}
