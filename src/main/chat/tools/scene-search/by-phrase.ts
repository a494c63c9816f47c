/*
 * Searches the prose and summaries of scenes for a phrase and returns excerpts with the place of
 * each. Both tools go through `findPhrase`, which collects matches scene by scene until the limit
 * is reached. One returns them as a flat list, the other can group them by chapter or act. On the
 * way, texts that an excerpt shows in full are recorded in `call.knownTexts`.
 */
import { z } from 'zod';
import { proseForAi } from '#shared/kept-from-ai';
import { inSlices } from '../../../storage/slices';
import { textToParagraphDoc } from '../texts';
import { readingTool, type ToolCall } from '../tool';
import { findTextMatches, type TextMatch } from './matches';
import { readScenes, type SceneLocation } from './scenes';

const search = {
  query: z.string().min(1),
  limit: z.int().min(1).max(50).default(20),
  excerptSize: z.int().min(20).max(400).default(160),
};

type Part = 'manuscript' | 'summary';
type Found = { scope: Part } & SceneLocation & TextMatch;

interface Search {
  query: string;
  limit: number;
  excerptSize: number;
}

/** Searches the given parts of all scenes, and stops at the limit. */
async function findPhrase(call: ToolCall, { query, limit, excerptSize }: Search, parts: Part[]) {
  const { scenes, describeSceneLocation } = readScenes(call);
  const found: Found[] = [];
  await inSlices(scenes, (scene) => {
    for (const scope of parts) {
      // The limit counts matches over all scenes and parts: with a limit of 20 and 18 found, the
      // next text may add two. At 0 the callback returns before it reads any prose, and so it does
      // for later scenes.
      const remaining = limit - found.length;
      if (remaining === 0) return;
      const text = scope === 'summary' ? (scene.summary?.trim() ?? '') : readProse(call, scene.id);
      for (const match of findTextMatches(text, query, excerptSize, remaining)) {
        found.push({ scope, ...describeSceneLocation(scene), ...match });
        // The excerpt of a short scene is its whole text, so that the model now knows it.
        if (match.excerpt !== text.trim()) continue;
        // A cut excerpt carries an ellipsis and differs from the trimmed text, so only whole texts
        // get here. Summaries are remembered as plain strings, prose as a document of paragraphs.
        if (scope === 'summary') call.knownTexts.rememberSummary(scene.id, text);
        else call.knownTexts.remember(scene.id, textToParagraphDoc(text));
      }
    }
  });
  return found;
}

const readProse = ({ scenes }: ToolCall, sceneId: string) => proseForAi(scenes.texts([sceneId])[0]?.content);

export const searchScenesByPhrase = readingTool({
  name: 'search_scenes_by_phrase',
  description: 'Search scene manuscripts and/or summaries for a phrase and return short excerpts.',
  input: z.object({
    query: search.query,
    scope: z.enum(['manuscript', 'summary', 'both']).default('both'),
    limit: search.limit,
    excerptSize: search.excerptSize,
  }),
  async run({ scope, ...searchOptions }, call) {
    const parts: Part[] = scope === 'both' ? ['manuscript', 'summary'] : [scope];
    return { matches: await findPhrase(call, searchOptions, parts) };
  },
});

export const searchStructureByPhrase = readingTool({
  name: 'search_structure_by_phrase',
  description: 'Search story structure for a phrase and return grouped scene excerpts.',
  input: z.object({
    query: search.query,
    level: z.enum(['scene', 'chapter', 'act']).default('scene'),
    limit: search.limit,
    excerptSize: search.excerptSize,
  }),
  async run({ level, ...searchOptions }, call) {
    // Summaries come first here, so under a tight limit a scene's summary is found before its
    // prose.
    const found = await findPhrase(call, searchOptions, ['summary', 'manuscript']);
    if (level === 'scene') return { matches: found };
    // A Map keeps the order of insertion, so groups stand in the order of their first match. The
    // limit has already been applied to the matches, not to the groups.
    const groups = new Map<string, { matches: Found[]; [place: string]: unknown }>();
    for (const match of found) {
      const { actId, actTitle, actNumber, chapterId, chapterTitle, chapterNumber } = match;
      const isChapter = level === 'chapter';
      const id = isChapter ? chapterId : actId;
      // An act can hold matches from several chapters, so its group names none of them and sets
      // these fields to null.
      const chapter = isChapter
        ? { chapterId, chapterTitle, chapterNumber }
        : { chapterId: null, chapterTitle: null, chapterNumber: null };
      const group = groups.get(id);
      if (group) group.matches.push(match);
      else groups.set(id, { actId, actTitle, actNumber, ...chapter, matches: [match] });
    }
    return { matches: [...groups.values()] };
  },
});
