import { useMemo } from 'react';
import { useTexts } from '../../i18n/use-texts';
import type { NovelStructure } from '../../novel/novel-structure';
import { flattenNovelStructure } from './flat-structure';
import type { PartLabels } from './part-labels';
import { type DiffScope, parseDiffScope } from './scopes';

export interface DiffScopeOption extends DiffScope {
  label: string;
  /** The indentation in the menu: 0 for acts, 1 for chapters, 2 for scenes. */
  level: number;
}

/** The options for the scope: the whole manuscript, then each act, chapter and scene in story order. */
export function useScopeOptions(novel: NovelStructure, labels: PartLabels): DiffScopeOption[] {
  const translate = useTexts();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the labels are new functions on every render
  return useMemo(() => {
    const flat = flattenNovelStructure(novel.acts);
    const option = (id: string, label: string | null, level: number) => ({
      ...parseDiffScope(id),
      label: label ?? '',
      level,
    });
    return [
      option('full', translate('novels.diffMock.controls.scopeFull'), 0),
      ...novel.acts.flatMap((act) => [
        option(`act:${act.id}`, labels.act(act), 0),
        ...act.chapters.flatMap((chapter) => [
          option(`chapter:${chapter.id}`, labels.chapter(chapter), 1),
          ...chapter.scenes.map(({ id }) => option(`scene:${id}`, labels.sceneWithSubtitle(flat, id), 2)),
        ]),
      ]),
    ];
  }, [novel, translate]);
}
