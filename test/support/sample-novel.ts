/*
 * Prompts are seeded first, the sample novel then goes in through the story services, and its
 * scenes are read back with their texts.
 */
import { resolve } from 'node:path';
import { buildStory } from '../../src/main/app/story';
import { findPromptLibrary, loadPromptLibraryFiles } from '../../src/main/prompts/library/files';
import { seedPromptLibrary } from '../../src/main/prompts/library/seed';
import { createTestDatabase } from './database';

/** Creates a database with the prompt library, the default prompts and the sample novel. */
export function createSampleNovel() {
  const handles = createTestDatabase();
  const { log } = console;
  console.log = () => {};
  // The folder is resolved against the working directory, so the result depends on where the tests
  // are started.
  seedPromptLibrary(handles.db, loadPromptLibraryFiles(findPromptLibrary([resolve('resources')])));
  console.log = log;
  const story = buildStory(handles);
  const { novelId } = story.sampleNovel.importOrOpen({ bundleId: 'neon-vale', locale: 'en' });
  // Fields from `texts` win over details of the same name.
  const scenes = story.scenes
    .getAllWithDetailsForNovel(novelId)
    .map((scene) => ({ ...scene, ...story.scenes.texts([scene.id])[0]! }));
  return { ...handles, story, novelId, scenes };
}
