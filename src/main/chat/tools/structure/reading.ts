/*
 * Builds the model's read-only views of a novel: the whole outline, or a batch of scenes picked by
 * id. Both hold back manuscripts when there is too much text, and leave out whole ones instead of
 * cutting them. Both also record in `knownTexts` what the answer hands over, so a text that was
 * left out must not be recorded. In the outline, lore reaches a scene only through the entries
 * that `readLoreForAi` returns.
 */
import { z } from 'zod';
import { proseForAi, stripAiHiddenSections } from '#shared/kept-from-ai';
import type { Act, Scene } from '#shared/records/structure';
import { readLoreForAi } from '../../../story/lore-for-ai';
import { readingTool, type ToolCall } from '../tool';
import { findActiveScenes, getActiveStructureMode } from './novel';

/** The longest result, in characters. A longer one could fill the model's context window. */
const MAX_ANSWER_LENGTH = 100_000;

export const getStoryStructure = readingTool({
  name: 'get_story_structure',
  description: 'Get the full active novel structure (acts, chapters, scenes) with ids and metadata.',
  input: z.object({}),
  run(_, call) {
    const { novelId } = call;
    const structureMode = getActiveStructureMode(call);
    const outline = call.acts.outline(novelId);
    // Both forms of the answer contain the summaries, so they are known whichever form is
    // returned.
    for (const { id, summary } of scenesOf(outline)) call.knownTexts.rememberSummary(id, summary);
    // The stored lengths rule out a novel that is too long before any text is loaded. A missing
    // length counts as 0, so this check alone is not enough.
    const length = scenesOf(outline).reduce((sum, scene) => sum + (scene.textLength ?? 0), 0);
    if (length <= MAX_ANSWER_LENGTH) {
      const contents = new Map<string, unknown>();
      const acts = fillScenes(outline, withTextAndLore(call, outline, contents));
      const structure = { novelId, structureMode, acts };
      // Measures the whole answer, because ids, metadata, lore and JSON syntax count too: texts of
      // 90,000 characters can still end up above 100,000.
      if (JSON.stringify(structure).length <= MAX_ANSWER_LENGTH) {
        // Only now is it certain that the texts are sent. `contents` is complete only after
        // `fillScenes` has run, since the lore descriptions are added while the scenes are filled.
        for (const [id, text] of contents) call.knownTexts.remember(id, text);
        return structure;
      }
    }
    return {
      novelId,
      structureMode,
      note: 'The texts are left out because there are too many of them. get_scenes reads them.',
      acts: fillScenes(outline, withLoreNames(call)),
    };
  },
});

const scenesOf = (acts: Act[]) =>
  acts.flatMap(({ chapters = [] }) => chapters.flatMap(({ scenes = [] }) => scenes));

function fillScenes(acts: Act[], fill: (scene: Scene) => object): object[] {
  return acts.map((act) => ({
    ...act,
    chapters: act.chapters?.map((chapter) => ({ ...chapter, scenes: chapter.scenes?.map(fill) })),
  }));
}

/**
 * Adds the texts and the lore to the scenes. `contents` collects the texts by id, so that they can be remembered as known.
 */
function withTextAndLore(call: ToolCall, acts: Act[], contents: Map<string, unknown>) {
  const ids = scenesOf(acts).map(({ id }) => id);
  const texts = new Map(call.scenes.texts(ids).map(({ id, content }) => [id, content]));
  const lore = visibleLore(call);
  // Collects the content as stored, while the answer gets it without the hidden sections.
  for (const [id, content] of texts) contents.set(id, content);
  const findEntry = (id: string) => {
    const entry = lore.get(id);
    if (entry) contents.set(id, entry.description);
    return entry;
  };
  return ({ textLength: _, scenesToLoreEntries, ...scene }: Scene) => ({
    ...scene,
    content: stripAiHiddenSections(texts.get(scene.id)),
    scenesToLoreEntries: linkedLore(scenesToLoreEntries, findEntry),
  });
}

/**
 * Unlike `withTextAndLore`, this keeps `textLength`, so the model can still see how long the
 * absent texts are.
 */
function withLoreNames(call: ToolCall) {
  const lore = visibleLore(call);
  return ({ scenesToLoreEntries, ...scene }: Scene) => ({
    ...scene,
    scenesToLoreEntries: linkedLore(scenesToLoreEntries, (id) => {
      const entry = lore.get(id);
      return entry && { id, name: entry.name, type: entry.type };
    }),
  });
}

function visibleLore({ db, novelId }: ToolCall) {
  const { entries } = readLoreForAi(db, novelId);
  return new Map(entries.map(({ fields: _, ...entry }) => [entry.id, entry]));
}

/**
 * Drops a link whose entry is not found. With links to A and B of which only A is visible, one
 * link remains.
 */
function linkedLore(links: Scene['scenesToLoreEntries'] = [], find: (id: string) => object | undefined) {
  return links.flatMap((link) => {
    const loreEntry = find(link.loreEntryId);
    return loreEntry ? [{ ...link, loreEntry }] : [];
  });
}

export const getScenes = readingTool({
  name: 'get_scenes',
  description: 'Fetch scenes by id with summary and manuscript plain text.',
  input: z.object({ ids: z.array(z.string()).min(1).max(200) }),
  run({ ids }, call) {
    const rows = findActiveScenes(call, ids);
    const scenes = new Map(
      rows.map(({ scene, chapter, act }) => [
        scene.id,
        {
          id: scene.id,
          chapterId: chapter.id,
          chapterTitle: chapter.title,
          actId: act.id,
          actTitle: act.title,
          subtitle: scene.subtitle,
          summary: scene.summary,
          includeInContext: scene.includeInContext,
          pov: scene.pov,
          manuscript: proseForAi(scene.content),
        },
      ]),
    );
    // Follows the order of the requested ids, not that of the rows. An id without a row is
    // skipped, and a repeated id appears, and counts, twice.
    const answer = limitLength(ids.flatMap((id) => scenes.get(id) ?? []));
    const contents = new Set(
      answer.scenes.flatMap(({ id, manuscript }) => (manuscript === undefined ? [] : id)),
    );
    // Each summary is in the answer, but a text becomes known only if its manuscript was kept.
    for (const { scene } of rows) {
      call.knownTexts.rememberSummary(scene.id, scene.summary);
      if (contents.has(scene.id)) call.knownTexts.remember(scene.id, scene.content);
    }
    return answer;
  },
});

/**
 * Leaves out the texts that exceed the limit, except the first one. Texts are never cut: a model would write back only
 * the part that it has read.
 */
function limitLength<Scene extends { id: string; manuscript: string }>(scenes: Scene[]) {
  // Left-out texts count too, so after the limit is passed no later text is sent, even a short
  // one. With 60,000, 50,000 and 10,000 characters the sums are 60,000, 110,000 and 120,000: only
  // the first stays. Because the first is exempt, asking again for the rest always brings at least
  // one more.
  let length = 0;
  const leftOut = new Set<string>();
  const limited = scenes.map((scene, index) => {
    length += scene.manuscript.length;
    if (index === 0 || length <= MAX_ANSWER_LENGTH) return scene;
    leftOut.add(scene.id);
    return { ...scene, manuscript: undefined };
  });
  if (!leftOut.size) return { scenes };
  const ids = [...leftOut].join(', ');
  return {
    note: `The manuscripts of the later scenes are left out because there is too much text. Ask again for: ${ids}`,
    scenes: limited,
  };
}
