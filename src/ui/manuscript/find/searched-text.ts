import { Editor } from '@tiptap/core';
import type { TextRange } from '#shared/records/search';
import { findTextOccurrences, type OccurrenceOptions } from '#shared/text-occurrences';
import { unfold } from '../../editor/folded-blocks';
import { focusText } from '../../kit/keys/text-caret';
import { edgesOf } from '../text-line';

/** The texts of a scene, in reading order. */
export const textKinds = ['subtitle', 'summary', 'editor'] as const;
export type TextKind = (typeof textKinds)[number];

/** One text of a scene, while it is on the page. */
export interface SearchedText {
  sceneId: string;
  kind: TextKind;
  /** Returns the matches as positions in the editor's document, or as character offsets in a field. */
  find: (options: OccurrenceOptions) => TextRange[];
  rectAt: (position: number) => Pick<DOMRect, 'top' | 'bottom'>;
  /** Puts the caret at a position. */
  enter: (position: number) => void;
}

export interface NovelSearchMatch extends TextRange {
  id: string;
  text: SearchedText;
}

export const findMatches = (text: SearchedText, options: OccurrenceOptions): NovelSearchMatch[] =>
  text
    .find(options)
    .map(({ from, to }, index) => ({ id: `${text.sceneId}:${text.kind}:${index}`, text, from, to }));

export function searchable(
  source: Editor | HTMLInputElement,
): Pick<SearchedText, 'find' | 'rectAt' | 'enter'> {
  if (!(source instanceof Editor)) {
    return {
      find: (options) => findTextOccurrences(source.value, options),
      rectAt: () => source.getBoundingClientRect(),
      enter: (position) => {
        source.focus();
        source.setSelectionRange(position, position);
      },
    };
  }
  return {
    find: (options) => (source.isDestroyed ? [] : findInEditor(source, options)),
    rectAt: (position) => edgesOf(source, position),
    enter: (position) => {
      unfold(source.view, position);
      focusText(source, position);
    },
  };
}

/** Finds the matches in an editor. Matches that cross a change of formatting are not found. */
function findInEditor({ state }: Editor, options: OccurrenceOptions): TextRange[] {
  const found: TextRange[] = [];
  state.doc.descendants((node, position) => {
    if (!node.isText) return;
    for (const { from, to } of findTextOccurrences(node.text!, options))
      found.push({ from: position + from, to: position + to });
  });
  return found;
}
