import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Plugin, PluginKey, type Transaction } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';
import {
  buildLoreMentionMatcher,
  findMentions,
  type LoreMentionMatcher,
  type NamedEntry,
} from '#shared/lore-mentions';
import { changedRanges, type DocumentRange } from './transactions';

interface LoreHighlightState {
  entries: readonly NamedEntry[];
  matcher: LoreMentionMatcher;
  decorations: DecorationSet;
}

export const loreHighlightKey = new PluginKey<LoreHighlightState>('loreHighlight');

/**
 * Highlights the names of lore entries. Entries that are known from the start are there when the text is first drawn;
 * later ones come as transaction metadata. From then on only the text around each change is searched again.
 */
export const LoreHighlight = Extension.create<{ getEntries: () => readonly NamedEntry[] }>({
  name: 'loreHighlight',

  addOptions: () => ({ getEntries: () => [] }),

  addProseMirrorPlugins() {
    const { getEntries } = this.options;
    return [loreHighlighting(getEntries)];
  },
});

const loreHighlighting = (getEntries: () => readonly NamedEntry[]) =>
  new Plugin<LoreHighlightState>({
    key: loreHighlightKey,
    state: {
      init: (_, { doc }) => highlightAll(doc, getEntries()),
      apply(transaction, previous) {
        const pushed: { entries?: readonly NamedEntry[] } | undefined = transaction.getMeta(loreHighlightKey);
        if (pushed?.entries) return highlightAll(transaction.doc, pushed.entries);
        if (!transaction.docChanged) return previous;
        return { ...previous, decorations: highlightChanges(transaction, previous) };
      },
    },
    props: {
      decorations: (state) => loreHighlightKey.getState(state)?.decorations,
    },
  });

/** All scenes of a manuscript are given the same list. */
const matchers = new WeakMap<readonly NamedEntry[], LoreMentionMatcher>();

function matcherOf(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const matcher = matchers.get(entries) ?? buildLoreMentionMatcher(entries);
  matchers.set(entries, matcher);
  return matcher;
}

function highlightAll(doc: Node, entries: readonly NamedEntry[]): LoreHighlightState {
  const matcher = matcherOf(entries);
  const matches = findMatches(doc, matcher, { from: 0, to: doc.content.size });
  return { entries, matcher, decorations: DecorationSet.create(doc, matches) };
}

function highlightChanges(transaction: Transaction, { matcher, decorations }: LoreHighlightState) {
  const { doc, mapping } = transaction;
  let current = decorations.map(mapping, doc);
  for (const range of changedRanges(transaction)) {
    const outdated = current.find(range.from, range.to);
    const found = findMatches(doc, matcher, range);
    if (outdated.length) current = current.remove(outdated);
    if (found.length) current = current.add(doc, found);
  }
  return current;
}

/** The matches that overlap or touch the range. Every text node is searched by itself. */
function findMatches(doc: Node, matcher: LoreMentionMatcher, range: DocumentRange): Decoration[] {
  const matches: Decoration[] = [];
  if (!matcher.regex) return matches;
  const { size } = doc.content;
  doc.nodesBetween(Math.max(range.from - 1, 0), Math.min(range.to + 1, size), (node, position) => {
    if (!node.isText) return;
    for (const { loreEntryId, startIndex, endIndex } of findMentions(node.text!, matcher)) {
      const from = position + startIndex;
      const to = position + endIndex;
      if (to < range.from || from > range.to) continue;
      matches.push(
        Decoration.inline(from, to, {
          class: 'lore-match',
          'data-lore-entry-id': loreEntryId,
          'data-lore-from': String(from),
          'data-lore-to': String(to),
        }),
      );
    }
  });
  return matches;
}
