import { Extension } from '@tiptap/core';
import { PluginKey } from '@tiptap/pm/state';
import { Decoration } from '@tiptap/pm/view';
import { markNearText, type NearMarks } from './near-marks';

export interface SearchMatch {
  id: string;
  from: number;
  to: number;
  isActive: boolean;
}

export const searchHighlightKey = new PluginKey<NearMarks<readonly SearchMatch[]>>('searchHighlight');

const decorate = ({ id, from, to, isActive }: SearchMatch) =>
  Decoration.inline(from, to, {
    class: isActive ? 'search-match search-match-active' : 'search-match',
    'data-search-match-id': id,
  });

/** Shows the matches of a search through the manuscript. The search hands them over as transaction metadata. */
export const SearchHighlight = Extension.create({
  name: 'searchHighlight',

  addProseMirrorPlugins: () => [
    markNearText(searchHighlightKey, {
      start: (): readonly SearchMatch[] => [],
      find: (_, matches, { from, to }) =>
        matches
          .filter((match) => match.to > match.from && match.to >= from && match.from <= to)
          .map(decorate),
      follow: (matches, { mapping }) =>
        matches.map((match) => ({
          ...match,
          from: mapping.map(match.from, 1),
          to: mapping.map(match.to, -1),
        })),
    }),
  ],
});
