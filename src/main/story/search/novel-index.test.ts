/*
 * Checks the novel index against a test database: what is stored for a scene, what a search
 * returns and how a rebuild recovers. Every test starts with two indexed scenes, "first" and
 * "second". Scene changes reach the index only through a sync call, so the tests either use the
 * save helper or leave the sync out on purpose to see outdated documents.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import type { NovelSearchRequest, SearchIndexProgress } from '#shared/records/search';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import type { Database } from '../../storage/database';
import {
  actsTable,
  novelSearchDocumentsTable,
  novelSearchIndexMetaTable,
  novelsTable,
  scenesTable,
} from '../../storage/schema';
import { NovelSearchIndexService } from './novel-index';

let db: Database;
let index: NovelSearchIndexService;

beforeEach(() => {
  ({ db } = createTestDatabase());
  insertSmallNovel(db, { first: 'The weir was dry.', second: 'Dry, dry leaves.' });
  index = new NovelSearchIndexService(db);
  // Inserting the novel does not fill the index by itself; without this call the searches would
  // find nothing.
  index.syncSceneDocumentsBatch(['first', 'second']);
});

/**
 * Puts the total first, then one string per document, so an assertion covers counts, order and
 * scope at once.
 */
const find = (query: string, options: Partial<NovelSearchRequest> = {}) => {
  const { totalMatches, documents } = index.searchNovel({ novelId: 'novel', query, ...options });
  return [totalMatches, ...documents.map((found) => `${found.sceneId} ${found.scope} ${found.matchCount}`)];
};
/**
 * Sorting by id shows whether a row was kept or written anew, since new rows come last here.
 */
const stored = () => db.select().from(novelSearchDocumentsTable).orderBy(novelSearchDocumentsTable.id).all();
const block = (type: string, ...content: DocumentNode[]): DocumentNode => ({ type, content });
const words = (text: string) => block('paragraph', { type: 'text', text });

/**
 * The scene must be stored before the sync, which receives only the id and has to read the rest
 * itself.
 */
function save(id: string, scene: Partial<typeof scenesTable.$inferInsert>) {
  db.update(scenesTable).set(scene).where(eq(scenesTable.id, id)).run();
  index.syncSceneDocuments(id);
}

test('hits are sorted in story order and filtered by place, case and whole words', () => {
  // "Dry, dry leaves." counts twice, so the total of 3 is a sum of matches, not of documents.
  expect(find(' dry ')).toEqual([3, 'first manuscript 1', 'second manuscript 2']);
  expect(find('Dry', { caseSensitive: true })).toEqual([1, 'second manuscript 1']);
  expect(find('eave', { wholeWord: true })).toEqual([0]);
  expect(find('dry', { scopes: [] })).toEqual([0]);
  expect(find('  ')).toEqual([0]);
  // Position 7 moves the scene behind "second". The total below stays 3, which shows that a
  // summary is searched only when its scope is asked for.
  save('first', { summary: 'Dry land', position: 7 });
  expect(find('dry')).toEqual([3, 'second manuscript 2', 'first manuscript 1']);
  expect(find('dry', { scopes: ['summary'] })).toEqual([1, 'first summary 1']);
  expect(() => find('dry', { novelId: '' })).toThrow();
});

test('beats are indexed separately from the manuscript, also inside sections', () => {
  // The second beat sits inside a section and the first has a doubled space. Both end up in one
  // beat document with single spaces.
  const beats = [block('beat', words('They  cross')), block('collapsible', block('beat', words('and fall')))];
  const content = { type: 'doc', content: beats } as EditorDocument;
  save('first', { content, subtitle: ' Night ' });
  // With all its text in beats, "first" loses its manuscript document. Its new rows come after the
  // untouched row of "second".
  expect(stored().map(({ sceneId, scope, text }) => [sceneId, scope, text])).toEqual([
    ['second', 'manuscript', 'Dry, dry leaves.'],
    ['first', 'beat', 'They cross and fall'],
    ['first', 'subtitle', 'Night'],
  ]);
  // A blank subtitle must remove the stored document, not leave the old text searchable.
  save('first', { subtitle: ' ' });
  expect(find('night')).toEqual([0]);
});

test('only changed scenes are written, and their documents keep their ids', () => {
  const [before] = stored();
  // A marker that any write to the row would replace, so its survival proves that the sync skipped
  // the unchanged scene.
  db.update(novelSearchDocumentsTable).set({ updatedAt: 'earlier' }).run();
  index.syncSceneDocuments('first');
  expect(stored()[0]!.updatedAt).toBe('earlier');
  save('first', { content: { type: 'doc', content: [words('New')] } });
  // The "T" is that of an ISO date, which shows that the marker was overwritten while the id
  // stayed.
  expect(stored()[0]).toMatchObject({ id: before!.id, text: 'New', updatedAt: expect.stringContaining('T') });
  expect(find('new')).toEqual([1, 'first manuscript 1']);
});

test('the documents are rolled back with the transaction', () => {
  // Adds, changes and removes documents before it throws, so each kind of write has to be undone.
  const change = () =>
    db.transaction(() => {
      db.update(scenesTable).set({ subtitle: 'Flood' }).run();
      index.syncSceneDocumentsBatch(['first', 'second']);
      index.removeSceneDocuments(['second']);
      throw new Error('the rest failed');
    });
  expect(change).toThrow('the rest failed');
  expect(find('flood')).toEqual([0]);
  expect(find('leaves')).toEqual([1, 'second manuscript 1']);
});

test('hidden scenes have no documents', () => {
  // No sync follows, so the documents still exist. The search itself has to leave out scenes of a
  // deleted act.
  db.update(actsTable).set({ state: 'deleted' }).run();
  expect(find('dry')).toEqual([0]);
  index.syncSceneDocuments('first');
  // Syncing a hidden scene deletes its documents. Those of "second" remain until that scene is
  // synced too.
  expect(stored().map(({ sceneId }) => sceneId)).toEqual(['second']);
});

test('a rebuild reports each novel, and is repeated until it succeeds', async () => {
  const times = { createdAt: '2026-01-01T00:00:00.000Z', updatedAt: '2025-01-01T00:00:00.000Z' };
  db.insert(novelsTable)
    .values({ id: 'empty', title: 'Older', tense: 'past', language: 'en', ...times })
    .run();
  // Spoils the documents behind the index's back, so that only a real rebuild can make the last
  // search succeed.
  db.update(novelSearchDocumentsTable).set({ text: 'spoilt' }).run();
  // Syncing single scenes does not count as a completed rebuild.
  expect(index.isStartupRebuildRequired()).toBe(true);

  const failing = index.rebuildAllDocuments({
    onProgress: ({ processedNovels }) => {
      // The count is still 0 in the first reports, so the failure comes after one novel is done
      // and hits a rebuild that is half finished.
      if (processedNovels) throw new Error('disk full');
    },
  });
  await expect(failing).rejects.toThrow('disk full');
  expect(db.select().from(novelSearchIndexMetaTable).get()).toMatchObject({
    status: 'failed',
    lastCompletedAt: null,
  });
  expect(index.isStartupRebuildRequired()).toBe(true);

  const reports: SearchIndexProgress[] = [];
  await index.rebuildAllDocuments({ onProgress: (progress) => void reports.push(progress) });
  // One report opens the rebuild without a title, then each novel reports before and after its
  // work: 1 + 2 × 2 = 5. The novel without scenes raises only the count of novels.
  expect(
    reports.map((report) => [report.currentNovelTitle, report.processedNovels, report.processedScenes]),
  ).toEqual([
    [undefined, 0, 0],
    ['Older', 0, 0],
    ['Older', 1, 0],
    ['The Weir', 1, 0],
    ['The Weir', 2, 2],
  ]);
  expect(reports[0]).toMatchObject({ totalNovels: 2, totalScenes: 2 });
  expect(index.isStartupRebuildRequired()).toBe(false);
  expect(find('dry')).toEqual([3, 'first manuscript 1', 'second manuscript 2']);
});
