/*
 * Supplies `markViewportText` with the three functions that keep search matches, move them along
 * with edits and turn those in a range into decorations.
 */
import { PluginKey } from '@tiptap/pm/state';
import { Decoration } from '@tiptap/pm/view';
import { markViewportText, type ViewportMarks } from './viewport-marks';

export interface SearchMatch {
  id: string;
  from: number;
  to: number;
  isActive: boolean;
}

/**
 * Whoever sends matches has to set the metadata under this key.
 */
export const searchHighlightKey = new PluginKey<ViewportMarks<readonly SearchMatch[]>>('searchHighlight');

const decorate = ({ id, from, to, isActive }: SearchMatch) =>
  Decoration.inline(from, to, {
    class: isActive ? 'search-match search-match-active' : 'search-match',
    'data-search-match-id': id,
  });

/** Highlights the matches of a search in the manuscript, which arrive as transaction metadata. */
export const SearchHighlight = markViewportText('searchHighlight', searchHighlightKey, {
  start: (): readonly SearchMatch[] => [],
  // Matches that only touch the range are kept, empty ones are dropped.
  find: (_, matches, { from, to }) =>
    matches.filter((match) => match.to > match.from && match.to >= from && match.from <= to).map(decorate),
  // Text typed at either edge stays outside the match: 5 to 8 becomes 7 to 10 after two letters at
  // 5. A deleted match becomes empty, and `find` skips it.
  follow: (matches, { mapping }) =>
    matches.map((match) => ({
      ...match,
      from: mapping.map(match.from, 1),
      to: mapping.map(match.to, -1),
    })),
});
