import type { Editor } from '@tiptap/core';
import type { TextRange } from '#shared/records/search';
import { findTextOccurrences, type OccurrenceOptions } from '#shared/text-occurrences';

/** Where one scene can be searched. What is not on screen is missing. */
export interface SceneSearchSurface {
  sceneId: string;
  /** The scene's place in the novel. */
  orderIndex: number;
  editor?: Editor | null;
  subtitleInput?: HTMLElement | null;
  getSubtitleValue?: () => string;
  summaryEditor?: Editor | null;
}

export interface NovelSearchMatch extends TextRange {
  id: string;
  sceneId: string;
  /** Positions count in the document of the editor or the summary, or in the characters of the subtitle. */
  kind: 'editor' | 'subtitle' | 'summary';
}

/** All matches of a scene in reading order. */
export function findInScene(
  { sceneId, editor, summaryEditor, getSubtitleValue }: SceneSearchSurface,
  options: OccurrenceOptions & { inSummaries: boolean },
): NovelSearchMatch[] {
  const ofKind = (kind: NovelSearchMatch['kind'], ranges: TextRange[]) =>
    ranges.map(({ from, to }, index) => ({ id: `${sceneId}:${kind}:${index}`, sceneId, kind, from, to }));
  return [
    ...ofKind('subtitle', findTextOccurrences(getSubtitleValue?.() ?? '', options)),
    ...ofKind('summary', options.inSummaries ? findInEditor(summaryEditor, options) : []),
    ...ofKind('editor', findInEditor(editor, options)),
  ];
}

/** Every stretch of equally formatted text is searched by itself. */
function findInEditor(editor: Editor | null | undefined, options: OccurrenceOptions): TextRange[] {
  const found: TextRange[] = [];
  if (!editor || editor.isDestroyed) return found;
  editor.state.doc.descendants((node, position) => {
    if (!node.isText) return;
    for (const { from, to } of findTextOccurrences(node.text!, options))
      found.push({ from: position + from, to: position + to });
  });
  return found;
}
