/*
 * Builds the tree of acts, chapters and scenes from which the writer selects what to export. The
 * structure mode decides at which level the tree starts, and the lower levels are built by the
 * same helpers in each case.
 */
import { type PartKind, positionToNumber } from '#shared/scene-labels';
import { chaptersOf, type NovelStructure, scenesOf } from '../../../novel/novel-structure';

/** An act, a chapter or a scene that can be selected for the export. */
export interface StoryPart {
  id: string;
  label: string;
  /**
   * A scene lists just its own id. A chapter or act lists the ids of all scenes below it, in story
   * order.
   */
  sceneIds: string[];
  parts: StoryPart[];
}

type NameOf = (kind: PartKind, number: number) => string;
interface Named {
  id: string;
  position?: number | null;
  numerate?: boolean | null;
}

/** The parts of a novel, without the levels that its structure mode hides. */
export function storyParts(novel: NovelStructure, nameOf: NameOf): StoryPart[] {
  const label = (kind: PartKind, { position, numerate }: Named, index: number, title = '') => {
    // A part that is not numbered shows its title alone, but without a title it still needs its
    // numbered name. With the name "Chapter 2" and the title "Storm", the label is "Chapter 2:
    // Storm", or "Storm" if numerate is false.
    if (numerate === false && title) return title;
    const name = nameOf(kind, positionToNumber(position, index));
    return title ? `${name}: ${title}` : name;
  };
  const parent = (id: string, name: string, parts: StoryPart[]): StoryPart => ({
    id,
    label: name,
    parts,
    sceneIds: parts.flatMap(({ sceneIds }) => sceneIds),
  });
  const ofScenes = (scenes: ReturnType<typeof scenesOf>) =>
    scenes.map((scene, index): StoryPart => {
      const name = label('scene', scene, index, scene.subtitle?.trim());
      return { id: scene.id, label: name, sceneIds: [scene.id], parts: [] };
    });
  const ofChapters = (chapters: ReturnType<typeof chaptersOf>) =>
    chapters.map((chapter, index) =>
      parent(chapter.id, label('chapter', chapter, index, chapter.title?.trim()), ofScenes(chapter.scenes)),
    );
  // Any mode other than these two gives the full tree with acts.
  if (novel.structureMode === 'scenes_only') return ofScenes(scenesOf(novel));
  if (novel.structureMode === 'chapters_scenes') return ofChapters(chaptersOf(novel));
  return novel.acts.map((act, index) =>
    parent(act.id, label('act', act, index, act.title?.trim()), ofChapters(act.chapters)),
  );
}
