/*
 * Gathers the functions that fill a new database, and hands the sample data what it needs to seed
 * prompts and novel revisions.
 */
import { seedDefaultLanguages, seedSampleData } from '../storage/seed';
import type { Seeds } from '../storage/seeding';
import { NovelRevisionsModel } from '../story/novel-revisions';
import { updatePromptLibrary } from './prompts';

/** The initial data of a new database. */
export const seeds: Seeds = {
  sampleData: (db) => {
    const novelRevisions = new NovelRevisionsModel(db);
    return seedSampleData(db, {
      seedPromptLibrary: updatePromptLibrary,
      // Wrapped in a function so that `create` keeps its `this`.
      createNovelRevision: (input) => novelRevisions.create(input),
    });
  },
  defaultLanguages: seedDefaultLanguages,
  promptLibrary: updatePromptLibrary,
};
