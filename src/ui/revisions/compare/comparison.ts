import { type DiffParagraph, diffParagraphs } from '../diff';
import { type ChangeStats, countChanges } from '../revision-stats';
import { yieldToInput } from '../yield-to-input';
import { type FlatChapter, type FlatNovelStructure, scenesIn } from './flat-structure';
import type { PartLabels } from './part-labels';
import { type DiffScope, scopeEntries } from './scopes';

export interface DiffSceneBlock {
  id: string;
  title: string;
  subtitle: string | null;
  left: DiffParagraph[];
  right: DiffParagraph[];
  /** Whether the texts differ. */
  changed: boolean;
  /** Set when only one side has the scene. */
  tone?: 'added' | 'removed';
}

export interface DiffChapterGroup {
  id: string;
  title: string;
  blocks: DiffSceneBlock[];
  tone?: 'added' | 'removed';
}

export interface RevisionComparison extends ChangeStats {
  groups: DiffChapterGroup[];
  hasChanges: boolean;
}

export interface ComparedSide {
  structure: FlatNovelStructure;
  /** Returns an empty text for a scene that this side does not have. */
  textOf: (sceneId: string) => string;
  /** The paragraphs of a scene that are hidden from models. */
  hiddenIn?: (sceneId: string) => ReadonlySet<string> | undefined;
}

interface Compared {
  scope: DiffScope;
  now: FlatNovelStructure;
  left: ComparedSide;
  /** The draft, or another revision. */
  right: ComparedSide;
  labels: Pick<PartLabels, 'chapter' | 'scene' | 'untitledNovel'>;
  language: string;
}

/** Compares two sides scene by scene, grouped by chapter. */
export async function buildRevisionComparison(compared: Compared): Promise<RevisionComparison> {
  const { scope, now, left, right, labels, language } = compared;
  const isDraft = right.structure === now;
  const { chapterIds, sceneIds } = scopeEntries(
    scope,
    now,
    isDraft ? [left.structure] : [left.structure, right.structure],
  );
  const result: RevisionComparison = {
    groups: [],
    hasChanges: false,
    wordsAdded: 0,
    wordsRemoved: 0,
    sectionsEdited: 0,
  };

  const compareScene = (id: string): DiffSceneBlock => {
    const [before, after] = [left.textOf(id), right.textOf(id)];
    const { left: leftParagraphs, right: rightParagraphs, stats } = diffParagraphs(before, after);
    const changed = before.trim() !== after.trim();
    const { wordsAdded, wordsRemoved, sectionsEdited } = countChanges(stats, language);
    result.wordsAdded += wordsAdded;
    result.wordsRemoved += wordsRemoved;
    result.sectionsEdited += sectionsEdited;
    result.hasChanges ||= changed;
    const markHidden = ({ hiddenIn }: ComparedSide, paragraphs: DiffParagraph[]) => {
      const hidden = hiddenIn?.(id);
      const isHidden = ({ parts }: DiffParagraph) => hidden?.has(parts.map(({ text }) => text).join(''));
      return paragraphs.map((each) => (isHidden(each) ? { ...each, isHidden: true } : each));
    };
    const subtitleIn = ({ structure }: ComparedSide) => structure.scenes.get(id)?.subtitle;
    return {
      id,
      title: labels.scene(right.structure, id) ?? labels.scene(left.structure, id) ?? labels.untitledNovel,
      subtitle: subtitleIn(right) || subtitleIn(left) || null,
      left: markHidden(left, leftParagraphs),
      right: markHidden(right, rightParagraphs),
      changed,
      tone: toneOf(left.structure.scenes.get(id), right.structure.scenes.get(id)),
    };
  };

  /** A scene that was moved is listed in both of its chapters, but compared and counted once. */
  const blocksByScene = new Map<string, DiffSceneBlock>();
  for (const id of chapterIds) {
    const [before, after] = [left.structure.chapters.get(id), right.structure.chapters.get(id)];
    const blocks: DiffSceneBlock[] = [];
    for (const sceneId of scenesOfChapter(id, compared, isDraft)) {
      if (!sceneIds.has(sceneId)) continue;
      const block = blocksByScene.get(sceneId) ?? compareScene(sceneId);
      blocksByScene.set(sceneId, block);
      blocks.push(block);
      await yieldToInput();
    }
    if (!blocks.length) continue;
    const chapter = after ?? before ?? (now.chapters.get(id) as FlatChapter);
    result.groups.push({ id, title: labels.chapter(chapter), blocks, tone: toneOf(before, after) });
  }
  return result;
}

/**
 * The scenes of the older side, then the new ones. A scene that was moved is listed in both of its chapters when the
 * draft is compared, and only in the earlier one when two revisions are.
 */
function scenesOfChapter(id: string, { scope, left, right }: Compared, isDraft: boolean): Set<string> {
  const before = scenesIn(left.structure, id).map((scene) => scene.id);
  const earlierIds = isDraft ? new Set(before) : left.structure.scenes;
  const newScenes = scenesIn(right.structure, id).filter((scene) => !earlierIds.has(scene.id));
  // A single chosen scene is always shown, even if neither revision has it.
  const chosenIds = scope.type === 'scene' ? [scope.partId] : [];
  return new Set([...before, ...newScenes.map((scene) => scene.id), ...chosenIds]);
}

function toneOf(before: object | undefined, after: object | undefined): DiffChapterGroup['tone'] {
  if (before && after) return undefined;
  if (after) return 'added';
  return before && 'removed';
}
