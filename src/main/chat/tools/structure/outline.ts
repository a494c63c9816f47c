/*
 * Loads the whole novel as a flat list of scene rows, and builds the outline tool with its counts,
 * word totals and previews from it. Rows are loaded once, then filtered, then cut to the requested
 * maximum, and statistics are taken at each of these stages. Texts that the model receives in full
 * are recorded in `knownTexts`, so that later edits can be compared with what it has seen.
 */
import { z } from 'zod';
import { proseForAi } from '#shared/kept-from-ai';
import type { Scene } from '#shared/records/structure';
import { cutAt } from '#shared/text-occurrences';
import { groupBy } from '../../../records/collections';
import { inSlices } from '../../../storage/slices';
import { textToParagraphDoc } from '../texts';
import { readingTool, type ToolCall } from '../tool';
import { findActiveNovel } from './novel';

/** A scene with its act, its chapter and the texts that a model may read. */
export interface OutlineSceneRow {
  act: Heading;
  chapter: Heading;
  scene: Scene;
  /**
   * The prose without the parts that are kept from the model, so the word count below leaves them
   * out too.
   */
  manuscriptText: string;
  /**
   * The trimmed summary, or an empty string if the scene has none. The untrimmed one is still in
   * `scene`.
   */
  summaryText: string;
  manuscriptWordCount: number;
  summaryWordCount: number;
}

interface Heading {
  id: string;
  title?: string;
}

/** Reads all scenes of the novel in order, in slices, so that a long novel does not block other work. */
export async function loadOutlineRows(call: ToolCall) {
  const novel = findActiveNovel(call);
  const acts = call.acts.outline(call.novelId);
  // Flattens the tree in two steps, which keeps the order of the story. Chapters without scenes
  // are still in this list, but yield no rows.
  const chapters = acts.flatMap((act) => (act.chapters ?? []).map((chapter) => ({ act, chapter })));
  const sceneRows = chapters.flatMap(({ act, chapter }) =>
    (chapter.scenes ?? []).map((scene) => ({ act, chapter, scene })),
  );
  const rows: OutlineSceneRow[] = [];
  await inSlices(sceneRows, (row) => {
    // Reads the content of one scene at a time, since the outline is used only for the structure
    // and the summaries.
    const manuscriptText = proseForAi(call.scenes.texts([row.scene.id])[0]?.content);
    const summaryText = row.scene.summary?.trim() ?? '';
    rows.push({
      ...row,
      manuscriptText,
      summaryText,
      manuscriptWordCount: countPlainWords(manuscriptText),
      summaryWordCount: countPlainWords(summaryText),
    });
  });
  // Acts and chapters are counted here and not from the rows, because empty ones have no row.
  return { novel, actCount: acts.length, chapterCount: chapters.length, rows };
}

function countPlainWords(text: string): number {
  // A word is any run of characters without white space, so "one two\tthree" has three. `match`
  // returns null for an empty text, which counts as 0.
  return text.match(/\S+/g)?.length ?? 0;
}

/**
 * A list that is absent or empty does not restrict anything.
 */
interface OutlineFilters {
  actIds?: string[];
  chapterIds?: string[];
  /** The scenes to return, in this order. */
  sceneIds?: string[];
}

export function outlineFilters(maxScenes: number) {
  // A model has to leave a filter out to get everything, because an empty list is refused.
  const ids = (limit: number) => z.array(z.string()).min(1).max(limit).optional();
  return { actIds: ids(200), chapterIds: ids(200), sceneIds: ids(maxScenes) };
}

/**
 * Fills in empty lists, so that the result always shows all three filters.
 */
export const namedFilters = ({ actIds = [], chapterIds = [], sceneIds = [] }: OutlineFilters) => ({
  actIds,
  chapterIds,
  sceneIds,
});

/**
 * All filters apply together: a scene that is named in `sceneIds` is still left out if its act or
 * chapter does not match.
 */
export function filterOutlineRows(rows: OutlineSceneRow[], filters: OutlineFilters): OutlineSceneRow[] {
  const { actIds, chapterIds, sceneIds } = filters;
  const matching = rows.filter(
    ({ act, chapter }) =>
      (!actIds?.length || actIds.includes(act.id)) &&
      (!chapterIds?.length || chapterIds.includes(chapter.id)),
  );
  if (!sceneIds?.length) return matching;
  const byId = new Map(matching.map((row) => [row.scene.id, row]));
  // The request decides the order here. Repeated ids give repeated rows, and ids without a
  // matching row are skipped.
  return sceneIds.flatMap((id) => byId.get(id) ?? []);
}

/** Counts scenes and words, in total and for each act and chapter. */
function summarizeOutlineRows(rows: OutlineSceneRow[]) {
  // Works on the given rows only, so an act without a scene among them is missing. A group has at
  // least one row, which makes the first one safe to read for the title.
  const acts = [...groupBy(rows, ({ act }) => act.id).values()].map((actRows) => ({
    id: actRows[0]!.act.id,
    title: actRows[0]!.act.title ?? null,
    sceneCount: actRows.length,
    chapterCount: new Set(actRows.map(({ chapter }) => chapter.id)).size,
    ...sumWords(actRows),
  }));
  const chapters = [...groupBy(rows, ({ chapter }) => chapter.id).values()].map((chapterRows) => ({
    id: chapterRows[0]!.chapter.id,
    actId: chapterRows[0]!.act.id,
    title: chapterRows[0]!.chapter.title ?? null,
    sceneCount: chapterRows.length,
    ...sumWords(chapterRows),
  }));
  const { manuscriptWords: manuscript, summaryWords: summaries } = sumWords(rows);
  return {
    counts: { acts: acts.length, chapters: chapters.length, scenes: rows.length },
    words: { manuscript, summaries },
    acts,
    chapters,
  };
}

function sumWords(rows: OutlineSceneRow[]) {
  return {
    manuscriptWords: rows.reduce((sum, row) => sum + row.manuscriptWordCount, 0),
    summaryWords: rows.reduce((sum, row) => sum + row.summaryWordCount, 0),
  };
}

function truncatePreview(text: string, length: number): string {
  // The dots are added on top of the length, so a shortened preview can be slightly longer than
  // the limit.
  return text.length <= length ? text : `${text.slice(0, cutAt(text, length)).trimEnd()}...`;
}

/** Returns the beginnings of the summary and the manuscript. If one is the whole text, the model now knows it. */
export function previewTexts({ knownTexts }: ToolCall, row: OutlineSceneRow, length: number) {
  const { scene, manuscriptText, summaryText } = row;
  const summaryPreview = truncatePreview(summaryText, length);
  const manuscriptPreview = truncatePreview(manuscriptText, length);
  // Remembers the summary as it is stored, not the trimmed text. A shortened text is not recorded,
  // since the model has not seen its end and could not have meant to change it.
  if (summaryPreview === summaryText) knownTexts.rememberSummary(scene.id, scene.summary);
  if (manuscriptPreview === manuscriptText) knownTexts.remember(scene.id, textToParagraphDoc(manuscriptText));
  return { summaryPreview, manuscriptPreview };
}

export const getNovelOutlineSnapshot = readingTool({
  name: 'get_novel_outline_snapshot',
  description:
    'Get outline + manuscript statistics for the current novel, including counts, word totals, and per-scene summary/prose stats.',
  input: z.object({
    ...outlineFilters(500),
    includeSummaries: z.boolean().default(true),
    includeManuscriptPreview: z.boolean().default(false),
    previewChars: z.int().min(80).max(2000).default(320),
    maxScenes: z.int().min(1).max(500).default(200),
  }),
  // After the named options are taken out, `filters` holds just the three id lists.
  async run({ includeSummaries, includeManuscriptPreview, previewChars, maxScenes, ...filters }, call) {
    const { novel, actCount, chapterCount, rows } = await loadOutlineRows(call);
    const matching = filterOutlineRows(rows, filters);
    // The limit comes after the filters. If ten scenes match and seven may be returned,
    // `truncated` is true and the two sets of statistics below differ.
    const returned = matching.slice(0, maxScenes);
    // Summaries are returned whole, so the model knows them from now on. Manuscripts are recorded
    // by `previewTexts`, and only if the preview holds all of the text.
    if (includeSummaries)
      for (const { scene } of returned) call.knownTexts.rememberSummary(scene.id, scene.summary);
    return {
      novel: {
        id: novel.id,
        title: novel.title,
        structureMode: novel.structureMode,
        counts: { acts: actCount, chapters: chapterCount, scenes: rows.length },
        words: summarizeOutlineRows(rows).words,
      },
      scope: {
        filters: namedFilters(filters),
        matchingSceneCount: matching.length,
        returnedSceneCount: returned.length,
        truncated: matching.length > returned.length,
        returnedStats: summarizeOutlineRows(returned),
        matchingStats: summarizeOutlineRows(matching),
      },
      scenes: returned.map((row) => ({
        id: row.scene.id,
        actId: row.act.id,
        actTitle: row.act.title ?? null,
        chapterId: row.chapter.id,
        chapterTitle: row.chapter.title ?? null,
        subtitle: row.scene.subtitle ?? null,
        includeInContext: row.scene.includeInContext ?? null,
        pov: row.scene.pov ?? null,
        wordCounts: { manuscript: row.manuscriptWordCount, summary: row.summaryWordCount },
        ...(includeSummaries && { summary: row.scene.summary ?? null }),
        ...(includeManuscriptPreview && {
          manuscriptPreview: previewTexts(call, row, previewChars).manuscriptPreview,
        }),
      })),
    };
  },
});
