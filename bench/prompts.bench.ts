/*
 * Times the rendering of prompts through `previewPrompt`, without asking a model for a reply. The
 * novel is first filled with summaries, subtitles and lore descriptions, so that the placeholders
 * have much text to fetch. One measurement renders a prompt of the library, the other one the
 * `greedy` prompts, which are stored as prompts of their own first. Both use the same `render`,
 * which throws if a prompt fails.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { buildStory } from '../src/main/app/story';
import type { LlmService } from '../src/main/llm/generation';
import { findPromptLibrary, loadPromptLibraryFiles } from '../src/main/prompts/library/files';
import { seedPromptLibrary } from '../src/main/prompts/library/seed';
import { AiOrchestrator } from '../src/main/prompts/orchestrator';
import { PromptMessagesModel } from '../src/main/prompts/prompt-parts';
import { openDatabase } from '../src/main/storage/database';
import { longNovel, storeLongNovel } from '../test/support/long-novel';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';
import { processorTimeOf } from './times';

/** Prompts that use much text. They are separate, because a single one would exceed the longest allowed text. */
const greedy = [
  '{novel.fullText} {novel.outline} {novel.outlineStats} {act.fullText} {act.summary} {chapter.fullText}',
  '{storySoFar} {storyToCome} {lore.all} {lore.context} {scene.labels(act)} {lastWords(scene.hasSubtitle, 500)}',
  '{wordCount(novel.fullText)} {firstWords(lowercase(novel.fullText), 9)} {firstWords(asXml(novel.fullText), 9)}',
  '{firstWords(without(novel.fullText, "the"), 9)} {chapter.summary(novel.fullText)} {chapter.title(act)}',
];

/** Measures prompts that use a long novel with summaries and complete lore. */
export async function measurePrompts(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongNovel(folder);
  const handles = openDatabase(join(folder, 'app.db'));
  try {
    const { db, sqlite } = handles;
    // Fourteen words, eight times: each summary and each description gets 112 words.
    const words = 'She had come down to the river to mend what the winter had broken. '.repeat(8);
    const description = JSON.stringify({
      type: 'doc',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: words }] }],
    });
    // Without a WHERE clause this reaches every scene. The id serves as subtitle, so that no scene
    // lacks one and `scene.hasSubtitle` has something to select.
    sqlite.prepare('UPDATE scenes SET summary = ?, subtitle = id').run(words);
    sqlite.prepare('UPDATE lore_entries SET description = ?').run(description);
    seedPromptLibrary(db, loadPromptLibraryFiles(findPromptLibrary([resolve('resources')])));
    const { prompts, mentions } = buildStory(handles);
    await mentions.rescanNovel(longNovel.id);
    // The empty object stands in for the model service, so `render` may only use paths that call
    // none of its methods.
    const ai = new AiOrchestrator(db, prompts, {} as LlmService, async () => {});
    const render = async (promptId: string, scene: number) => {
      const request = { sceneId: `scene-${scene}`, beatNodeId: 'none', promptId, inputValues: {} };
      const { messages, warnings } = await ai.previewPrompt(request);
      // A failed placeholder leaves its error in the text of a message. Without this check, a
      // broken prompt would be measured as a quick one.
      const failed = messages.find(({ content }) => content.includes('RENDER ERROR'));
      if (failed || warnings.length) throw new Error(failed?.content ?? warnings.join());
    };

    const prose = prompts.list().data.find(({ type }) => type === 'scene_beat_completion')!;
    // Each round renders for another scene, so a result kept for one scene cannot serve the next.
    const rendering = await besideNovelCopy(30, (round) => render(prose.id, 60 + round), processorTimeOf);

    const ids = greedy.map((content) => {
      const { id } = prompts.create({ name: content, type: 'component' });
      new PromptMessagesModel(db, prompts).create({ promptId: id, role: 'user', content });
      return id;
    });
    const hold = await besideNovelCopy(5, async (round) => {
      for (const id of ids) {
        // The main loop gets a turn before each prompt. Otherwise the four renderings could run on
        // as one hold, and the figure would be their sum.
        await nextTurn();
        await render(id, 70 + round);
      }
    });
    return [
      { name: 'render the prompt of a beat in a long novel', ...rendering, limit: 2 },
      {
        name: 'render a prompt that asks for all of it: longest hold of the main loop',
        ...hold,
        limit: 2,
      },
    ];
  } finally {
    handles.sqlite.close();
    rmSync(folder, { recursive: true });
  }
}
