/*
 * Fills a scripted run's database in one synchronous transaction, so a step that throws leaves
 * none of the rows behind. Provider and language rows are deleted and written anew, and then
 * stories, a fixture novel and prompts are added. The snapshots come last, since they go through
 * the novels that the earlier steps have stored. The language names are set once the transaction
 * has returned.
 */
import { count } from 'drizzle-orm';
import { providerDefinitions } from '#shared/models/providers';
import { PROVIDER_KEYS } from '#shared/records/models';
import type { Database } from '../storage/database';
import {
  languagesTable,
  llmProviderModelAvailabilityTable,
  llmProvidersTable,
  novelRevisionsTable,
  novelsTable,
} from '../storage/schema';
import { setLanguageNames } from '../story/languages';
import { NovelRevisionsModel } from '../story/novel-revisions';
import { createTestFactories } from './factories';
import { insertFixtureNovel } from './fixture-novel';
import { indexEverything } from './indexing';
import { seedPrompts } from './prompts';
import { seedStories } from './stories';

const languages = [
  { id: 'en-US', name: 'US English', position: 0 },
  { id: 'en-GB', name: 'British English', position: 1 },
];

/** Fills the new database of a scripted run with fixtures. */
export function seedTestDatabase(db: Database): void {
  db.transaction(() => {
    const factories = createTestFactories(db);
    seedProviders(db);
    db.delete(languagesTable).run();
    db.insert(languagesTable).values(languages).run();
    seedStories(db, factories);
    insertFixtureNovel(db);
    seedPrompts(factories);
    indexEverything(db);
    snapshotNovels(db);
  });
  // A failed seeding throws above and does not get here, so the names change only together with
  // the stored rows.
  setLanguageNames(languages);
  console.log('Seeded the database for a scripted run.');
}

/** Adds one connection of each kind. The first is connected and has models. */
function seedProviders(db: Database): void {
  const now = new Date().toISOString();
  // Availability rows carry a provider's id, so they go before the providers they belong to.
  db.delete(llmProviderModelAvailabilityTable).run();
  db.delete(llmProvidersTable).run();

  const chat = ['Alpha', 'Beta', 'Gamma'].map((name) => ({
    id: `test-model-${name.toLowerCase()}`,
    name: `Test Model ${name}`,
  }));
  const connected = {
    enabled: true,
    lastStatus: 'connected',
    lastTestedAt: now,
    modelsCache: { fetchedAt: now, chat },
  } as const;
  PROVIDER_KEYS.forEach((providerKey, position) => {
    const { defaultName, defaultEnabled, defaultStreaming, defaultSettings } =
      providerDefinitions[providerKey];
    // Spreading `false` adds nothing, so the other kinds keep their defaults. For `lmstudio` the
    // spread stands last and overrides `enabled`. The returned id ties the models below to this
    // row.
    const { id: providerId } = db
      .insert(llmProvidersTable)
      .values({
        providerKey,
        name: defaultName,
        position,
        enabled: defaultEnabled,
        enableStreaming: defaultStreaming,
        settings: defaultSettings,
        ...(providerKey === 'lmstudio' && connected),
      })
      .returning()
      .get();
    // This leaves one callback, not the loop: the keys that follow still get their rows.
    if (providerKey !== 'lmstudio') return;
    const available = chat.map(({ id: modelId }) => ({ providerId, modelId, enabled: true }));
    db.insert(llmProviderModelAvailabilityTable).values(available).run();
  });
}

function snapshotNovels(db: Database): void {
  // A single existing revision skips the step for all novels. A count of 0 is falsy and lets it go
  // on.
  if (db.select({ rows: count() }).from(novelRevisionsTable).get()?.rows) return;
  const revisions = new NovelRevisionsModel(db);
  for (const { id: novelId } of db.select({ id: novelsTable.id }).from(novelsTable).all()) {
    revisions.create({ novelId, source: 'import', label: 'Seeded' });
  }
}
