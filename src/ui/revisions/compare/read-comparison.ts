/*
 * Finds the two sides of a comparison, loads their texts and has them compared. Texts are first
 * read into a shared store and then looked up there without waiting, so loading has to come before
 * comparing. If no left revision is given, the history is searched from the newest entry back for
 * one that differs from the draft within the scope.
 */
import type { QueryClient } from '@tanstack/react-query';
import type { RevisionEntry } from '#shared/records/revisions';
import { type NovelStructure, scenesOf } from '../../novel/novel-structure';
import type { ComparedTexts } from '../compared-texts';
import { readRevision } from '../history';
import { buildRevisionComparison, type ComparedSide, type RevisionComparison } from './comparison';
import { flattenNovelStructure } from './flat-structure';
import type { PartLabels } from './part-labels';
import { type DiffScope, scopeEntries } from './scopes';

export interface Comparing {
  novel: NovelStructure;
  /**
   * Must be newest first and not empty, since the first entry is used as the newest.
   */
  history: readonly RevisionEntry[];
  scope: DiffScope;
  /** Null selects the newest revision that differs from the draft. */
  leftId: string | null;
  /** Null for the draft. */
  rightId: string | null;
  client: QueryClient;
  texts: ComparedTexts;
  labels: PartLabels;
}

export interface ComparedRevisions {
  left: RevisionEntry;
  comparison: RevisionComparison;
  /** The date of the right side. */
  comparisonDate: string | null;
  /** The date of the last change in the compared scenes of the draft. */
  draftDate: string | null;
  /** Whether the newest revision equals the draft. */
  isNewestCurrent: boolean;
}

interface RevisionSide extends ComparedSide {
  /** The id of the scene's revision that belongs to this revision of the novel. */
  textIdOf: (sceneId: string) => string | undefined;
}

/** Loads the texts in the scope and compares them. */
export async function readComparison(comparing: Comparing): Promise<ComparedRevisions> {
  const { novel, history, scope, leftId, rightId, client, texts, labels } = comparing;
  const now = flattenNovelStructure(novel.acts);
  const draft: ComparedSide = {
    structure: now,
    // The scope can include scenes that only a revision has. They count as empty here, so a
    // deleted scene that had text is a difference.
    textOf: (id) => (now.scenes.has(id) ? texts.draft(id) : ''),
    hiddenIn: texts.hidden,
  };

  const readSide = async (id: string): Promise<RevisionSide> => {
    const { structure, sceneRevisionMap } = await readRevision(client, id);
    const textIdOf = (sceneId: string) => sceneRevisionMap[sceneId];
    const textOf = (sceneId: string) => {
      const textId = textIdOf(sceneId);
      return textId ? texts.revision(textId) : '';
    };
    const hiddenIn = (sceneId: string) => texts.hidden(textIdOf(sceneId) ?? '');
    return { structure: flattenNovelStructure(structure.acts), textIdOf, textOf, hiddenIn };
  };

  // Has to be awaited before `textOf` is used for these sides or the draft. Returns the ids of the
  // scenes in the scope.
  const readTexts = async (...sides: RevisionSide[]) => {
    const structures = sides.map(({ structure }) => structure);
    const ids = [...scopeEntries(scope, now, structures).sceneIds];
    await texts.readRevisions(sides.flatMap(({ textIdOf }) => ids.flatMap((id) => textIdOf(id) ?? [])));
    // The drafts are needed even when two revisions are compared, because `draftDate` is part of
    // every result.
    await texts.readDrafts(scenesOf(novel).filter(({ id }) => ids.includes(id)));
    return ids;
  };

  const differs = async ({ id }: RevisionEntry) => {
    const side = await readSide(id);
    const sceneIds = await readTexts(side);
    // Only texts count, without white space at their ends. A scene that was merely moved makes no
    // difference.
    return sceneIds.some((sceneId) => side.textOf(sceneId).trim() !== draft.textOf(sceneId).trim());
  };

  const newest = history[0]!;
  // With a revision on the right the draft is not consulted, and the newest revision becomes the
  // automatic left side.
  const isNewestCurrent = !rightId && !(await differs(newest));
  const findLeft = async () => {
    if (!isNewestCurrent) return newest;
    // One at a time, so that no texts are loaded beyond the first match. If the newest two of
    // three revisions equal the draft, the third is taken. If none differs, it is the newest
    // again.
    for (const entry of history.slice(1)) if (await differs(entry)) return entry;
    return newest;
  };
  // An id that is not in the history is treated as if none were given.
  const left = history.find(({ id }) => id === leftId) ?? (await findLeft());

  const leftSide = await readSide(left.id);
  const rightSide = rightId ? await readSide(rightId) : null;
  const sceneIds = await readTexts(leftSide, ...(rightSide ? [rightSide] : []));
  const comparison = await buildRevisionComparison({
    scope,
    now,
    left: leftSide,
    right: rightSide ?? draft,
    labels,
    language: novel.language || 'en',
  });
  // The dates are sorted as strings, so the last is the latest only if their format sorts by time,
  // as ISO 8601 does. Null if no scene in the scope has a draft date.
  const draftDate =
    sceneIds
      .flatMap((id) => (now.scenes.has(id) ? (texts.draftDate(id) ?? []) : []))
      .sort()
      .at(-1) ?? null;
  const rightDate = history.find(({ id }) => id === rightId)?.createdAt;
  return { left, comparison, comparisonDate: rightDate ?? draftDate, draftDate, isNewestCurrent };
}
