/*
 * Renders the library's prompts over a sample novel and searches the results for gaps and
 * leftovers. `requests` supplies contexts for four prompt types, and chats take another path
 * through renderPromptTexts. Components have no request of their own and are rendered only as
 * parts of other prompts. All three runs share one database, so each sets its structure mode
 * before any context is built.
 */
import { expect, test } from 'vitest';
import { findNodes } from '#shared/documents/index';
import { proseForAi } from '#shared/kept-from-ai';
import type { StructureMode } from '#shared/records/novels';
import type { LibraryPrompt, PromptType } from '#shared/records/prompts';
import { createSampleNovel } from '../../../../test/support/sample-novel';
import { renderPromptTexts } from '../../chat/prompt-rendering';
import { buildChatPromptContext } from '../../chat/prompt-scope';
import { putLanguageName } from '../../story/languages';
import { findComponents } from '../components';
import { ContextDataLoader, type PromptContext } from '../context';
import { findMissingContext } from '../missing-context';
import { PromptLibraryModel } from '../prompt-library';
import { TamberPromptService } from '../render';

const { db, story, scenes, novelId } = createSampleNovel();
const library = new PromptLibraryModel(db).list({ perPage: 500 }).data;

/** Requests of every kind over the sample novel: in the middle of a scene, at its beginning, and beside the manuscript. */
function requests(): Partial<Record<PromptType, PromptContext[]>> {
  const contexts = new ContextDataLoader(db);
  const scene = scenes[4]!;
  // The first scene must contain a beat, because its id is needed for the second request below.
  const [beat] = findNodes(scenes[0]!.content!, 'beat');
  const request = { promptId: '', inputValues: {}, sceneId: scene.id };
  const rewrite = { ...request, sourceText: 'It rained.', instruction: 'Make it colder.' };
  const pia = story.loreEntries.list({ perPage: 500 }).data.find(({ name }) => name === 'Pia Laskaris')!;
  const line = { ...request, loreEntryId: pia.id, textAfterCursor: 'He laughed.' };
  // The first paragraph of the scene serves as prose that the existing summary already covers.
  const [appliedProse] = proseForAi(scene.content).split('\n\n');
  const update = { mode: 'update', existingSummary: 'It rained.', appliedProse } as const;
  // A prompt type without a list here, other than chats and components, fails the test below, so a
  // new type needs its requests added.
  return {
    scene_beat_completion: [
      contexts.fetchContext({ ...request, beatNodeId: 'none' }),
      contexts.fetchContext({ ...request, sceneId: scenes[0]!.id, beatNodeId: String(beat!.attrs!.id) }),
    ],
    scene_summarization: [{}, update].map((more) =>
      contexts.fetchSceneSummaryContext({ ...request, ...more }),
    ),
    text_enhancement: [
      contexts.fetchTextEnhancementContext({ ...rewrite, targetType: 'scene' }),
      contexts.fetchTextEnhancementContext({
        ...rewrite,
        targetType: 'note',
        noteId: story.notes.list().data[0]!.id,
        sourceMarkdown: '- It *rained*.',
      }),
    ],
    dialogue_line: ['Snow fell.', ''].map((textBeforeCursor) =>
      contexts.fetchDialogueLineContext({ ...line, textBeforeCursor }),
    ),
  };
}

/**
 * Renders one prompt and returns the texts of its messages. The prompt's name goes along as the
 * message of each check, since one test covers the whole library.
 */
async function render(prompt: LibraryPrompt, context: PromptContext) {
  const service = new TamberPromptService(db);
  // `problems` collects everything in the result except the messages, and the comparison below
  // demands that its two lists are empty.
  const { messages, ...problems } = await service.render(prompt, context, {}, { validate: true });
  expect(problems, prompt.name).toEqual({ warnings: [], missingComponents: [] });
  expect(findMissingContext(prompt, findComponents(db, prompt).values()), prompt.name).toEqual([]);
  return messages.map(({ content }) => content);
}

const modes: StructureMode[] = ['acts_chapters_scenes', 'chapters_scenes', 'scenes_only'];
test.each(modes)(
  'every prompt of the library renders without gaps or leftovers, with the novel in %s',
  async (mode) => {
    putLanguageName({ id: story.novels.getOne(novelId)!.language, name: 'English' });
    story.novels.update(novelId, { structureMode: mode });
    for (const prompt of library) {
      // The contexts are built anew for each prompt, after the update above, so they see the
      // current mode. The renderings start here and are awaited together below.
      const texts = (requests()[prompt.type] ?? []).map((context) => render(prompt, context));
      if (prompt.type === 'chat' || prompt.type === 'character_chat') {
        const templates = prompt.messages!.map(({ content }) => content);
        // Chat templates are rendered as a group, from a context that belongs to the novel and has
        // no scene.
        texts.push(renderPromptTexts(db, templates, buildChatPromptContext(db, novelId, {})));
      }
      // Without this check a prompt with no requests would pass unnoticed, because the loop below
      // would have nothing to look at.
      if (prompt.type !== 'component') expect(texts, prompt.name).not.toEqual([]);
      for (const text of (await Promise.all(texts)).flat()) {
        // No message may begin or end with white space.
        expect(text, prompt.name).toBe(text.trim());
        expect(text, prompt.name).not.toBe('');
        // An entry must not appear twice in one message. The Set drops repeats, so two equal
        // opening tags make the arrays differ.
        const entryTags = text.match(/<(character|location|object|lore|subplot|other) name="[^"]*"/g) ?? [];
        expect(entryTags, prompt.name).toEqual([...new Set(entryTags)]);
        // Looks for braces left from tags, more than one blank line in a row, double spaces inside
        // a line, spaces at a line's end, and missing values printed as words. Indentation is
        // allowed, since the double space must stand between visible characters.
        expect(text, prompt.name).not.toMatch(/[{}]|\n{3}|\S {2}\S| \n|undefined|null/);
      }
    }
  },
);
