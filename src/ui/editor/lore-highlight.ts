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
import { followNearText } from './near-text';
import { changedRanges, type DocumentRange, markPassiveUiSync } from './transactions';

interface LoreHighlightState {
  matcher: LoreMentionMatcher;
  /** The text that can be seen, and a little more. */
  near: DocumentRange;
  decorations: DecorationSet;
}

type Message = { entries: readonly NamedEntry[] } | { near: DocumentRange };

export const loreHighlightKey = new PluginKey<LoreHighlightState>('loreHighlight');

/**
 * Highlights the names of lore entries where the writer can see them. Entries that are known from the start come as an
 * option, later ones as transaction metadata. From then on only the text around each change is searched again.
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
      init: () => ({
        matcher: matcherOf(getEntries()),
        near: { from: 0, to: 0 },
        decorations: DecorationSet.empty,
      }),
      apply(transaction, previous) {
        const message: Message | undefined = transaction.getMeta(loreHighlightKey);
        if (message) return highlightNear(transaction.doc, previous, message);
        return transaction.docChanged ? highlightChanges(transaction, previous) : previous;
      },
    },
    props: {
      decorations: (state) => loreHighlightKey.getState(state)?.decorations,
    },
    view: (view) =>
      followNearText(view, {
        known: () => loreHighlightKey.getState(view.state)!.near,
        tell: (near) => view.dispatch(markPassiveUiSync(view.state.tr.setMeta(loreHighlightKey, { near }))),
      }),
  });

/** All scenes of a manuscript are given the same list. */
const matchers = new WeakMap<readonly NamedEntry[], LoreMentionMatcher>();

function matcherOf(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const matcher = matchers.get(entries) ?? buildLoreMentionMatcher(entries);
  matchers.set(entries, matcher);
  return matcher;
}

function highlightNear(doc: Node, previous: LoreHighlightState, message: Message): LoreHighlightState {
  const matcher = 'entries' in message ? matcherOf(message.entries) : previous.matcher;
  const near = 'near' in message ? message.near : previous.near;
  return { matcher, near, decorations: DecorationSet.create(doc, findMatches(doc, matcher, near)) };
}

function highlightChanges(transaction: Transaction, { matcher, near, decorations }: LoreHighlightState) {
  const { doc, mapping } = transaction;
  let current = decorations.map(mapping, doc);
  for (const range of changedRanges(transaction)) {
    const found = findMatches(doc, matcher, range);
    current = withoutThoseIn(range, current, doc);
    if (found.length) current = current.add(doc, found);
  }
  const stillNear = { from: mapping.map(near.from, -1), to: mapping.map(near.to, 1) };
  return { matcher, near: stillNear, decorations: current };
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
