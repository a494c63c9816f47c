/*
 * Tests the sample import against the real sample data in the resources folder and a new test
 * database for each test. The cases cover a full import, opening and importing again after a
 * deletion, and bundles that must be refused. For the latter, a temporary copy of the data gets
 * one changed file, and the tables must be empty afterwards. The last test needs no import and
 * checks the directive parser together with the document builder.
 */
import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { count, eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findNodes } from '#shared/documents/index';
import { createTestDatabase } from '../../../../test/support/database';
import { buildStory } from '../../app/story';
import { findPromptLibrary, loadPromptLibraryFiles } from '../../prompts/library/files';
import { seedPromptLibrary } from '../../prompts/library/seed';
import {
  entitySearchDocumentsTable,
  labelsTable,
  loreEntriesToLoreFields,
  loreMatchesTable,
  notesTable,
  novelRevisionsTable,
  novelsTable,
  promptsTable,
  scenesLabelsTable,
  scenesTable,
} from '../../storage/schema';
import { LoreMentionService } from '../lore-mentions';
import { NovelRevisionsModel } from '../novel-revisions';
import { NovelPreferencesModel } from '../preferences';
import { EntitySearchIndexService } from '../search/entity-index';
import { NovelSearchIndexService } from '../search/novel-index';
import { buildSampleSceneDocument, parseSampleDirectives } from './directives';
import { SampleNovelImporter } from './importer';

/**
 * Resolved from the working directory, so the tests must be run from the folder that contains
 * resources.
 */
const resources = resolve('resources');
/**
 * Read from disk once; each test then seeds its own database from it.
 */
const library = loadPromptLibraryFiles(findPromptLibrary([resources]));
const neonVale = { bundleId: 'neon-vale', locale: 'en' };
/**
 * Hyphens of the bundle id become underscores, while those in record keys stay, as in
 * lore__runa-halle.
 */
const novelId = 'sample__neon_vale__en__novel';

let db: ReturnType<typeof createTestDatabase>['db'];
let story: ReturnType<typeof buildStory>;
let search: NovelSearchIndexService;
/**
 * Uses db and search as they are at the time of the call, so it must be called inside a test,
 * after beforeEach has set them.
 */
const importerOf = (dataFolder: string) =>
  new SampleNovelImporter(
    db,
    dataFolder,
    new LoreMentionService(db),
    search,
    new EntitySearchIndexService(db),
    new NovelRevisionsModel(db),
  );

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const handles = createTestDatabase();
  db = handles.db;
  story = buildStory(handles);
  search = new NovelSearchIndexService(db);
  // The beats of the sample need their library prompts in the database. Without this seed the
  // import would throw for a missing prompt id.
  seedPromptLibrary(db, library);
});
afterEach(() => vi.restoreAllMocks());

const sampleFolder = join(resources, 'sample-data');
const rowsOf = (table: typeof novelsTable | typeof notesTable | typeof loreMatchesTable) =>
  db.select({ rows: count() }).from(table).get()!.rows;

test('the sample novel is imported with structure, texts, lore and mentions', () => {
  const importer = importerOf(sampleFolder);
  expect(importer.importOrOpen(neonVale)).toEqual({ novelId, created: true });
  expect(story.novels.getOne(novelId)).toMatchObject({
    title: 'Neon Vale',
    pov: { type: 'third_person_limited', characterId: 'sample__neon_vale__en__lore__runa-halle' },
  });
  expect(new NovelPreferencesModel(db).getForNovel(novelId)?.spellcheckSettings?.locales).toEqual(['en-US']);

  const scenes = story.scenes.getAllWithDetailsForNovel(novelId);
  expect(scenes[0]).toMatchObject({ subtitle: 'Sun-Parting', position: 1, includeInContext: true });
  const texts = story.scenes.texts(scenes.map(({ id }) => id));
  // Takes the first beat of the novel. Its prompt attribute must be the id of a prompt row, and
  // that row leads back to the library id.
  const [beat] = texts.flatMap(({ content }) => findNodes(content!, 'beat'));
  const prompt = db
    .select()
    .from(promptsTable)
    .where(eq(promptsTable.id, String(beat?.attrs?.prompt)))
    .get();
  expect(prompt?.libraryPromptId).toBe('prompt_lib_general_prose_generation');
  expect(texts.flatMap(({ content }) => findNodes(content!, 'collapsible'))).not.toEqual([]);

  const [revision] = db.select().from(novelRevisionsTable).all();
  expect(revision).toMatchObject({ source: 'import', label: 'Sample import' });
  expect(Object.keys(revision!.sceneRevisionMap)).toHaveLength(scenes.length);
  expect(search.searchNovel({ novelId, query: 'silenced' }).totalMatches).toBeGreaterThan(1);
  expect(db.select().from(entitySearchDocumentsTable).all().length).toBeGreaterThan(20);
  // Compares the kinds of sources, not the number of mentions: scene texts, summaries, lore
  // descriptions and notes must each have at least one.
  const mentions = db.select().from(loreMatchesTable).all();
  expect(new Set(mentions.map(({ sourceType }) => sourceType))).toEqual(
    new Set(['manuscript', 'summary', 'lore_description', 'note']),
  );
});

test('an existing sample novel is opened, and a deleted one is imported again', async () => {
  const importer = importerOf(sampleFolder);
  importer.importOrOpen(neonVale);
  const mentions = rowsOf(loreMatchesTable);
  // The missing folder shows that the files are not read again.
  expect(importerOf('/nowhere').importOrOpen(neonVale)).toEqual({ novelId, created: false });

  // The removal has to finish before the next import, which would otherwise meet rows with the
  // same ids.
  story.novels.remove(novelId);
  await story.novels.finishRemovals();
  // Labels outlive their novel. They are renamed here to show that the second import restores the
  // values of the bundle instead of failing on the existing ids.
  const labels = db.select().from(labelsTable).all();
  db.update(labelsTable).set({ label: 'Renamed' }).run();
  expect(importer.importOrOpen(neonVale).created).toBe(true);
  expect(db.select().from(labelsTable).all()).toEqual(labels);
  expect(rowsOf(loreMatchesTable)).toBe(mentions);
});

test('a sample novel that is imported again stays whole, also while other novels are deleted', async () => {
  const importer = importerOf(sampleFolder);
  importer.importOrOpen(neonVale);
  const notes = rowsOf(notesTable);
  story.novels.remove(novelId);
  // Two clean-ups are started together, but only the first is awaited before the import. The
  // second may still be running then and must not delete rows of the new novel.
  const [removal, otherRemoval] = [story.novels.finishRemovals(), story.novels.finishRemovals()];
  await removal;
  importer.importOrOpen(neonVale);
  await otherRemoval;
  expect(story.novels.getOne(novelId)).not.toBeNull();
  expect(rowsOf(notesTable)).toBe(notes);
});

/** A copy of the sample novel with one changed file. */
function importWith(file: string, text: string) {
  const folder = mkdtempSync(join(tmpdir(), 'sample-'));
  try {
    cpSync(sampleFolder, folder, { recursive: true });
    writeFileSync(join(folder, 'neon-vale', file), text);
    return importerOf(folder).importOrOpen(neonVale);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/**
 * A scene file with one beat. The default rest supplies separator, text and closing line; a test
 * passes another rest to leave some of them out, so an empty rest gives an unterminated block.
 */
const beat = (metadata: string, rest = '\n---\nText\n:::') =>
  `---\nid: new\nchapterId: bread\n---\n:::beat\n${metadata}${rest}`;
// Each case names the changed file, its new text and a part of the expected error message.
test.each([
  ['manifest.yaml', 'locales: [uk]', 'Sample bundle "neon-vale" does not support locale "en".'],
  ['en/novel.yaml', '- a list', 'Expected YAML object in novel.yaml.'],
  ['en/notes/new.md', 'No front matter', 'new.md is missing YAML frontmatter.'],
  ['en/notes/new.md', '---\nid: new\n---', 'new.md has an unterminated YAML frontmatter block.'],
  ['en/notes/new.md', '---\n---\nText', 'new.md has an unterminated YAML frontmatter block.'],
  ['en/notes/new.md', '---\n- new\n---\n', 'new.md must be a YAML object.'],
  ['en/scenes/new.md', beat('id: b', ''), 'new.md has an unterminated :::beat directive.'],
  ['en/scenes/new.md', beat('id: b', '\n:::'), 'new.md beat directive is missing a --- separator'],
  ['en/scenes/new.md', beat(''), 'new.md beat directive is missing metadata.'],
  ['en/scenes/new.md', beat('- b'), 'new.md beat directive must be a YAML object.'],
  [
    'en/scenes/new.md',
    beat('id: b\npromptLibraryId: prompt_lib_gone'),
    'Missing prompt library id "prompt_lib_gone" required by sample content.',
  ],
  // The database refuses these after other rows were inserted.
  ['en/notes/new.md', '---\nid: welcome\n---\n', 'UNIQUE'],
  ['en/scenes/new.md', '---\nid: new\nchapterId: gone\n---\n', 'FOREIGN KEY'],
])('%s with %j is refused and leaves nothing behind', (file, text, message) => {
  expect(() => importWith(file, text)).toThrow(message);
  // Zero rows also prove the rollback in the last two cases, where the database fails after the
  // novel row has been written.
  expect([rowsOf(novelsTable), rowsOf(notesTable), rowsOf(loreMatchesTable)]).toEqual([0, 0, 0]);
});

// The second name would lead out of the sample folder and back to the real bundle if it were
// simply joined to the path. It must fail like a folder that does not exist.
test.each(['..', '../sample-data/neon-vale', 'C:\\neon-vale', 'gone'])(
  '%s is refused as a name',
  (bundleId) => {
    expect(() => importerOf(sampleFolder).importOrOpen({ bundleId, locale: 'en' })).toThrow('ENOENT');
  },
);

test('a repeated label is linked once, and selected options get the ids of their field', () => {
  // The label is listed twice on purpose: the link table must get a single row. The body is empty,
  // so the scene must be stored as a document without nodes.
  importWith(
    'en/scenes/new.md',
    '---\nid: sun-parting-2\nchapterId: bread\nlabels: [status-finished, status-finished]\n---\n',
  );
  const sceneId = 'sample__neon_vale__en__scene__sun-parting-2';
  expect(
    db.select().from(scenesLabelsTable).where(eq(scenesLabelsTable.sceneId, sceneId)).all(),
  ).toHaveLength(1);
  expect(db.select().from(scenesTable).where(eq(scenesTable.id, sceneId)).get()?.content).toEqual({
    type: 'doc',
    content: [],
  });
  const value = 'sample__neon_vale__en__lore_field_value__pia-laskaris__story-role';
  const stored = db.select().from(loreEntriesToLoreFields).where(eq(loreEntriesToLoreFields.id, value)).get();
  expect(stored?.content).toEqual({
    select: { values: ['sample__neon_vale__en__lore_field_option__story-role__ally'] },
  });
});

// The indented marker must stay text, while the one followed by a space and a carriage return must
// open a beat. That beat has no body, yet it still gets one empty paragraph as its content.
test('beats and sections keep their places in the text', () => {
  const body = `One
 :::beat
stays text

:::beat \r
id: b
promptLibraryId: p
---
:::
:::section
title: Flood
hideFromAi: true
---
Inside
:::
Two`;
  const blocks = parseSampleDirectives(body, 'scene.md');
  expect(blocks.map(({ kind }) => kind)).toEqual(['markdown', 'beat', 'section', 'markdown']);
  const { content } = buildSampleSceneDocument(
    blocks,
    (id) => `prompt ${id}`,
    (key) => `beat ${key}`,
  );
  // Counts from the end, so the test does not depend on how many nodes the first piece of text
  // becomes.
  const [first, second, section, last] = content.slice(-4);
  expect(first).toMatchObject({ type: 'paragraph' });
  expect(second).toEqual({
    type: 'beat',
    attrs: { id: 'beat b', collapsed: false, prompt: 'prompt p', inputs: null },
    content: [expect.objectContaining({ type: 'paragraph' })],
  });
  expect(section?.attrs).toEqual({
    title: 'Flood',
    color: 'blue',
    collapsed: false,
    hideFromAi: true,
    excludeFromWordCount: false,
  });
  expect(last).toMatchObject({ content: [{ text: 'Two' }] });
  expect(parseSampleDirectives(' \n', 'scene.md')).toEqual([]);
});
