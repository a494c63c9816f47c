import type { Node } from '@tiptap/pm/model';
import type { PluginKey, Transaction } from '@tiptap/pm/state';
import { type Decoration, DecorationSet } from '@tiptap/pm/view';
import { pluginExtension } from './plugin-extension';
import { changedRanges, type DocumentRange } from './transactions';
import { isViewportChange, viewportTextRange } from './viewport-text';

export interface ViewportMarks<Source> {
  /** The data from which the marks are made. New data comes as transaction metadata: `{ source }`. */
  source: Source;
  decorations: DecorationSet;
}

interface Marking<Source> {
  start: () => Source;
  /** Creates the marks that overlap or touch the range. */
  find: (doc: Node, source: Source, range: DocumentRange) => Decoration[];
  /** Moves the positions in the source when the text changes. */
  follow?: (source: Source, transaction: Transaction, changed: readonly DocumentRange[]) => Source;
}

/** An extension that marks the text near the screen. After a change, only the text around it is searched again. */
export const markViewportText = <Source>(
  name: string,
  key: PluginKey<ViewportMarks<Source>>,
  { start, find, follow }: Marking<Source>,
) =>
  pluginExtension<ViewportMarks<Source>>(name, () => ({
    key,
    state: {
      init: () => ({ source: start(), decorations: DecorationSet.empty }),
      apply(transaction, previous, _, state) {
        const { doc, docChanged } = transaction;
        const update: { source: Source } | undefined = transaction.getMeta(key);
        if (update || isViewportChange(transaction)) {
          const { source } = update ?? previous;
          return {
            source,
            decorations: DecorationSet.create(doc, find(doc, source, viewportTextRange(state))),
          };
        }
        if (!docChanged) return previous;
        const changed = changedRanges(transaction);
        const source = follow ? follow(previous.source, transaction, changed) : previous.source;
        let decorations = previous.decorations.map(transaction.mapping, doc);
        for (const range of changed) {
          const found = find(doc, source, range);
          decorations = clearRange(range, decorations, doc);
          if (found.length) decorations = decorations.add(doc, found);
        }
        return { source, decorations };
      },
    },
    props: {
      decorations: (state) => key.getState(state)?.decorations,
    },
  }));

function clearRange({ from, to }: DocumentRange, decorations: DecorationSet, doc: Node): DecorationSet {
  const outdated = decorations.find(from, to);
  if (!outdated.length) return decorations;
  const others = decorations.remove(outdated);
  if (!others.find(from, to).length) return others;
  // After text was wrapped or lifted, the set may miss decorations at their new place. It is built anew then.
  const kept = decorations.find().filter((decoration) => decoration.to < from || decoration.from > to);
  return DecorationSet.create(doc, kept);
}
