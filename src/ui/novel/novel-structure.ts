/*
 * Reads a novel's record and its outline as two queries and joins them into one tree of acts,
 * chapters and scenes without texts. The `toStructure` functions reshape the answer inside the
 * query, so the cache already holds display titles and flat label lists. Pending changes are laid
 * over that cached outline afterwards, through `select`. `useOutlineChange` addresses the same
 * list by the name `acts` and the id of the open novel.
 */
import { queryOptions, useQuery } from '@tanstack/react-query';
import { useCallback, useMemo } from 'react';
import type { Label } from '#shared/records/labels';
import type { Novel } from '#shared/records/novels';
import type { Act, Chapter, Scene } from '#shared/records/structure';
import { texts } from '../i18n';
import { bridge } from '../kit/bridge';
import { useOpenNovelId } from '../kit/open-novel-id';
import { shownTitle } from '../kit/records/default-names';
import { useChange, useChanges } from '../kit/records/pending-changes';
import { usePageEvent } from '../kit/window-events';

/** A scene without its text, which is in `SceneTexts`. */
export interface StructureScene extends Omit<Scene, 'content' | 'scenesLabels' | 'scenesToLoreEntries'> {
  labels: Label[];
  manuallyAddedLoreEntryIds: string[];
}
export interface StructureChapter extends Omit<Chapter, 'scenes'> {
  scenes: StructureScene[];
}
export interface StructureAct extends Omit<Act, 'chapters'> {
  chapters: StructureChapter[];
}
export interface NovelStructure extends Novel {
  acts: StructureAct[];
}

/**
 * For 30 seconds a cached answer is used as it is, so a page that opens soon after `readAhead`
 * starts without another request.
 */
const staleTime = 30_000;
/** The record of a novel. React-admin would fill a key of its own, `getOne`, with older records from its lists. */
export const novelQuery = (novelId?: string) =>
  queryOptions({
    queryKey: ['novels', 'open', { id: novelId }],
    // The `!` relies on the caller: `useLoadedStructure` disables the query while there is no id.
    queryFn: async () => (await bridge.novels.getOne(novelId!)).data,
    staleTime,
  });
/**
 * The acts, chapters and scenes of a novel. The key is like that of a list of acts, so that it is read again with
 * those. It contains the language, in which default titles are translated.
 */
export const outlineQuery = (novelId?: string) =>
  queryOptions({
    queryKey: ['acts', 'getList', { filter: { novelId }, withoutTexts: true, locale: texts.getLocale() }],
    queryFn: async () => (await bridge.acts.getOutline(novelId!)).data.map(toStructureAct),
    staleTime,
  });

export function useLoadedStructure(novelId: string | undefined) {
  const enabled = Boolean(novelId);
  const novel = useQuery({ ...novelQuery(novelId), enabled });
  // `select` works on the cached outline without writing to it, so a pending change never becomes
  // part of what was read.
  const select = useChanges<StructureAct[]>('acts', novelId);
  const outline = useQuery({ ...outlineQuery(novelId), enabled, select });
  const novelStructure = useMemo(
    () => (novel.data && outline.data ? { ...novel.data, acts: outline.data } : null),
    [novel.data, outline.data],
  );
  const { refetch: refetchNovel } = novel;
  const { refetch: refetchOutline } = outline;
  const refetch = useCallback(async () => {
    // A query's own `refetch` ignores `enabled`. Without this check, the page event would request
    // a novel with an undefined id.
    if (enabled) await Promise.all([refetchNovel(), refetchOutline()]);
  }, [enabled, refetchNovel, refetchOutline]);
  usePageEvent('tamberlyn:novelStructureChanged', refetch);
  // Once there is a structure, a later read in the background neither counts as loading nor
  // reports its error: the last good data stay on the page.
  const isLoading = !novelStructure && (novel.isFetching || outline.isFetching);
  const error = novelStructure ? null : (novel.error ?? outline.error);
  return useMemo(
    () => ({ novel: novel.data ?? null, novelStructure, isLoading, error, refetch }),
    [novel.data, novelStructure, isLoading, error, refetch],
  );
}

function toStructureAct({ chapters = [], ...act }: Act): StructureAct {
  return { ...act, title: shownTitle('act', act.title), chapters: chapters.map(toStructureChapter) };
}

function toStructureChapter({ scenes = [], ...chapter }: Chapter): StructureChapter {
  return { ...chapter, title: shownTitle('chapter', chapter.title), scenes: scenes.map(toStructureScene) };
}

function toStructureScene({ scenesLabels = [], scenesToLoreEntries = [], ...scene }: Scene): StructureScene {
  // A link whose label is absent yields an empty array in `flatMap` and disappears, so `labels`
  // has no gaps.
  return {
    ...scene,
    labels: scenesLabels.flatMap(({ label }) => label ?? []),
    manuallyAddedLoreEntryIds: scenesToLoreEntries.map(({ loreEntryId }) => loreEntryId),
  };
}

export const useOutlineChange = () => useChange<StructureAct[]>('acts', useOpenNovelId());

export const chaptersOf = ({ acts }: Pick<NovelStructure, 'acts'>): StructureChapter[] =>
  acts.flatMap(({ chapters }) => chapters);

/**
 * Keeps reading order across chapters and acts: chapters with scenes [a, b] and [c] give [a, b,
 * c]. `SceneTexts` measures the distance between scenes by their index in such a list.
 */
export const scenesOf = (structure: Pick<NovelStructure, 'acts'>): StructureScene[] =>
  chaptersOf(structure).flatMap(({ scenes }) => scenes);
