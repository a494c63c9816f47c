import type { Node } from '@tiptap/pm/model';
import { PluginKey } from '@tiptap/pm/state';
import { Decoration } from '@tiptap/pm/view';
import {
  buildLoreMentionMatcher,
  findMentions,
  type LoreMentionMatcher,
  type NamedEntry,
} from '#shared/lore-mentions';
import type { DocumentRange } from './transactions';
import { markViewportText, type ViewportMarks } from './viewport-marks';

export const loreHighlightKey = new PluginKey<ViewportMarks<readonly NamedEntry[]>>('loreHighlight');

/** Highlights the names of lore entries. `getEntries` returns those that are known from the start. */
export const loreHighlight = (getEntries: () => readonly NamedEntry[]) =>
  markViewportText('loreHighlight', loreHighlightKey, { start: getEntries, find: findMatches });

/** The matchers by list of entries. All scenes of a manuscript share one list. */
const matchers = new WeakMap<readonly NamedEntry[], LoreMentionMatcher>();

export function matcherOf(entries: readonly NamedEntry[]): LoreMentionMatcher {
  const matcher = matchers.get(entries) ?? buildLoreMentionMatcher(entries);
  matchers.set(entries, matcher);
  return matcher;
}

/** Finds names in each text node separately, so a name that is only partly bold is not found. */
function findMatches(doc: Node, entries: readonly NamedEntry[], range: DocumentRange): Decoration[] {
  const matches: Decoration[] = [];
  const matcher = matcherOf(entries);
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
