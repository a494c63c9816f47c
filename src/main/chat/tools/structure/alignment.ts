/*
 * Compares the summary of each scene with its prose and reports where the two drift apart. The
 * outline rows are loaded, filtered and cut to `maxScenes`, and `analyze` turns each one into a
 * report. It takes the top keywords of both texts, scores how many they share, derives a status
 * from the word counts and that score, and checks the pronouns against the POV setting separately.
 * The totals are then counted from the finished reports.
 */
import { z } from 'zod';
import { inSlices } from '../../../storage/slices';
import { readingTool, type ToolCall } from '../tool';
import {
  filterOutlineRows,
  loadOutlineRows,
  namedFilters,
  type OutlineSceneRow,
  outlineFilters,
  previewTexts,
} from './outline';

/** The lowest score at which a summary still counts as matching its scene. */
const MIN_ALIGNMENT = 0.18;

/** The most frequent words with at least three letters. */
export function extractTopKeywords(text: string, count: number): string[] {
  const alphabet = new Intl.Collator();
  const counts = new Map<string, number>();
  // Digits count like letters, so "1984" is a word here. An apostrophe ends a word: "don't" gives
  // "don", and the "t" is too short to count.
  for (const [word] of text.toLocaleLowerCase().matchAll(/[\p{L}\p{N}]{3,}/gu))
    counts.set(word, (counts.get(word) ?? 0) + 1);
  // Sorts by falling count, then by alphabet, so words with equal counts do not depend on their
  // order in the text. For "sea boat sea oar" and a count of 2 the result is sea, boat.
  return [...counts]
    .sort(([one, oneCount], [other, otherCount]) => otherCount - oneCount || alphabet.compare(one, other))
    .slice(0, count)
    .map(([word]) => word);
}

/**
 * Returns 0 to 1. Summary words that are missing in the prose count more than prose words that are missing in the
 * summary.
 */
export function scoreKeywordAlignment(summary: string[], manuscript: string[]): number {
  // Without this, an empty summary would divide 0 by 0 and the score would be NaN.
  if (!summary.length || !manuscript.length) return 0;
  const sharedCount = summary.filter((word) => manuscript.includes(word)).length;
  const coverage = sharedCount / summary.length;
  const overlap = sharedCount / Math.max(summary.length, manuscript.length);
  // Rounds to three decimals. With 4 summary words, 10 prose words and 2 shared, coverage is 0.5
  // and overlap 0.2, which gives 0.35 + 0.06 = 0.41. With 10 words on both sides, one shared word
  // scores 0.1 and falls below `MIN_ALIGNMENT`, while two score 0.2 and pass.
  return Math.round((coverage * 0.7 + overlap * 0.3) * 1000) / 1000;
}

/**
 * The g flag matters for the counting: with it `match` returns every hit, without it the first hit
 * and its group, so the length would be 2 for any text that matches.
 */
const firstPerson = /\b(i|me|my|mine|myself)\b/gi;
const thirdPerson = /\b(he|she|they|him|her|them|his|hers|their)\b/gi;

/**
 * The two cases are not mirror images. First person is a mismatch only if the text has no
 * first-person pronoun at all and at least three third-person ones; third person is a mismatch
 * from three first-person pronouns on. A missing or different POV type is never a mismatch.
 */
export function detectPovStyleMismatch(povType: string | null | undefined, text: string): boolean {
  const count = (pronouns: RegExp) => text.match(pronouns)?.length ?? 0;
  if (povType === 'first_person') return count(firstPerson) === 0 && count(thirdPerson) >= 3;
  if (povType === 'third_person') return count(firstPerson) >= 3;
  return false;
}

type Status = 'empty_scene' | 'summary_missing' | 'manuscript_missing' | 'weak_alignment' | 'aligned';

/**
 * A status without an entry gives undefined, which `analyze` filters out of the signals.
 */
const signalOf: Partial<Record<Status, string>> = {
  summary_missing: 'summary_missing',
  manuscript_missing: 'manuscript_missing',
  weak_alignment: 'low_keyword_overlap',
};

const advice: Partial<Record<Status, string>> = {
  summary_missing: 'Add or regenerate a summary from scene prose.',
  manuscript_missing: 'Generate manuscript prose from summary or scene beats.',
  weak_alignment: 'Revise summary or prose so core events and terms match more closely.',
};

/**
 * The word counts decide first, and the score matters only when both texts have words. So a
 * missing text is reported as missing, not as weak alignment, although its score is 0 as well.
 */
function statusOf({ summaryWordCount, manuscriptWordCount }: OutlineSceneRow, score: number): Status {
  if (!summaryWordCount) return manuscriptWordCount ? 'summary_missing' : 'empty_scene';
  if (!manuscriptWordCount) return 'manuscript_missing';
  return score < MIN_ALIGNMENT ? 'weak_alignment' : 'aligned';
}

function analyze(call: ToolCall, row: OutlineSceneRow, keywordLimit: number, previewChars: number) {
  const { act, chapter, scene, summaryText, manuscriptText } = row;
  const summaryKeywords = extractTopKeywords(summaryText, keywordLimit);
  const manuscriptKeywords = extractTopKeywords(manuscriptText, keywordLimit);
  const alignmentScore = scoreKeywordAlignment(summaryKeywords, manuscriptKeywords);
  const povStyleMismatch = detectPovStyleMismatch(scene.pov?.type, manuscriptText);
  const status = statusOf(row, alignmentScore);
  const povAdvice = 'Review prose style for POV consistency with scene settings.';
  // Status and POV are judged apart, so an aligned scene can still need attention. There is one
  // recommendation per scene, and the advice for the status goes before the advice on POV.
  return {
    sceneId: scene.id,
    actId: act.id,
    chapterId: chapter.id,
    subtitle: scene.subtitle ?? null,
    status,
    needsAttention: status !== 'aligned' || povStyleMismatch,
    recommendation: advice[status] ?? (povStyleMismatch ? povAdvice : 'No major alignment issues detected.'),
    alignmentScore,
    povStyleMismatch,
    wordCounts: { summary: row.summaryWordCount, manuscript: row.manuscriptWordCount },
    summaryKeywords,
    manuscriptKeywords,
    summaryTermsMissingInProse: summaryKeywords.filter((word) => !manuscriptKeywords.includes(word)),
    proseTermsMissingInSummary: manuscriptKeywords.filter((word) => !summaryKeywords.includes(word)),
    signals: [signalOf[status], povStyleMismatch && 'pov_style_mismatch'].filter(Boolean),
    ...previewTexts(call, row, previewChars),
  };
}

export const analyzeSceneSummaryAlignment = readingTool({
  name: 'analyze_scene_summary_alignment',
  description:
    'Analyze how each scene summary aligns with manuscript prose using keyword overlap and POV-style signals.',
  input: z.object({
    ...outlineFilters(200),
    maxScenes: z.int().min(1).max(200).default(40),
    keywordLimit: z.int().min(3).max(30).default(10),
    previewChars: z.int().min(80).max(1000).default(260),
  }),
  async run({ maxScenes, keywordLimit, previewChars, ...filters }, call) {
    const { novel, rows } = await loadOutlineRows(call);
    const scenes: ReturnType<typeof analyze>[] = [];
    // The callback fills `scenes`, so the slices must be awaited before anything is counted.
    await inSlices(filterOutlineRows(rows, filters).slice(0, maxScenes), (row) => {
      scenes.push(analyze(call, row, keywordLimit, previewChars));
    });
    // Counts only the scenes analyzed here, after the filters and `maxScenes`. The totals overlap:
    // a scene with a POV mismatch is also counted under its status. `aligned` leaves out scenes
    // that have the status aligned but a POV mismatch.
    const count = (is: (scene: (typeof scenes)[number]) => boolean) => scenes.filter(is).length;
    return {
      novel: { id: novel.id, title: novel.title, structureMode: novel.structureMode },
      scope: { filters: namedFilters(filters), maxScenes, keywordLimit, previewChars },
      totals: {
        analyzedScenes: scenes.length,
        aligned: count(({ needsAttention }) => !needsAttention),
        weakAlignment: count(({ status }) => status === 'weak_alignment'),
        summaryMissing: count(({ status }) => status === 'summary_missing'),
        manuscriptMissing: count(({ status }) => status === 'manuscript_missing'),
        emptyScenes: count(({ status }) => status === 'empty_scene'),
        povStyleMismatches: count(({ povStyleMismatch }) => povStyleMismatch),
        needsAttention: count(({ needsAttention }) => needsAttention),
      },
      scenes,
    };
  },
});
