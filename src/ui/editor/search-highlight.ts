import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import { Decoration, DecorationSet } from '@tiptap/pm/view';

export interface SearchMatch {
  id: string;
  from: number;
  to: number;
  isActive: boolean;
}

interface SearchHighlightState {
  matches: SearchMatch[];
  decorations: DecorationSet;
}

export const searchHighlightKey = new PluginKey<SearchHighlightState>('searchHighlight');

const decorate = ({ id, from, to, isActive }: SearchMatch) =>
  Decoration.inline(from, to, {
    class: isActive ? 'search-match search-match-active' : 'search-match',
    'data-search-match-id': id,
  });

/** Shows the matches of a search through the manuscript. The search hands them over as transaction metadata. */
export const SearchHighlight = Extension.create({
  name: 'searchHighlight',

  addProseMirrorPlugins: () => [
    new Plugin<SearchHighlightState>({
      key: searchHighlightKey,
      state: {
        init: () => ({ matches: [], decorations: DecorationSet.empty }),
        apply(transaction, previous) {
          const pushed = transaction.getMeta(searchHighlightKey);
          if (pushed && 'matches' in pushed) {
            const matches: SearchMatch[] = Array.isArray(pushed.matches) ? pushed.matches : [];
            const shown = matches.filter(({ from, to }) => to > from).map(decorate);
            return { matches, decorations: DecorationSet.create(transaction.doc, shown) };
          }
          if (!transaction.docChanged) return previous;
          const decorations = previous.decorations.map(transaction.mapping, transaction.doc);
          return { ...previous, decorations };
        },
      },
      props: {
        decorations: (state) => searchHighlightKey.getState(state)?.decorations,
      },
    }),
  ],
});
