/*
 * Checks the order and the novel counts of languages, whether a language is in use, and the cache
 * of names that prompts read. Each test has its own database, but the cache belongs to the module
 * and outlives a test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import { getLanguageName, LanguagesModel, setLanguageNames } from './languages';

let handles: ReturnType<typeof createTestDatabase>;
let languages: LanguagesModel;

beforeEach(() => {
  handles = createTestDatabase();
  languages = new LanguagesModel(handles.db);
});

afterEach(() => handles.sqlite.close());

test('languages are sorted by position and name, and have the number of their novels', () => {
  insertSmallNovel(handles.db);
  // The equal positions let the name decide between these two.
  handles.db.run(
    `insert into languages (id, name, position) values ('en', 'English', 1), ('uk', 'Ukrainian', 1)`,
  );
  const french = languages.create({ name: 'French' });
  expect(languages.list({ sort: { field: 'position', order: 'ASC' } })).toEqual({
    data: [
      { id: french.id, name: 'French', position: 0, novelCount: 0 },
      { id: 'en', name: 'English', position: 1, novelCount: 1 },
      { id: 'uk', name: 'Ukrainian', position: 1, novelCount: 0 },
    ],
    total: 3,
  });
  // Ukrainian moves to 0 and French to 1, while English, which is not given, stays at 1.
  languages.reorder(['uk', french.id]);
  expect(languages.update(french.id, { name: 'Français' })).toMatchObject({ name: 'Français', position: 1 });
  expect(languages.remove(french.id).name).toBe('Français');
  expect(() => languages.remove(french.id)).toThrow('Language to delete not found');
});

test('a novel no longer uses its language as soon as it is deleted', () => {
  insertSmallNovel(handles.db);
  languages.create({ id: 'en', name: 'English' });
  expect(languages.isInUse('en')).toBe(true);
  buildStory(handles).novels.remove('novel');
  expect(languages.isInUse('en')).toBe(false);
  expect(languages.list().data).toMatchObject([{ id: 'en', novelCount: 0 }]);
});

test('prompts use the current name of a language', () => {
  // Replaces the whole cache, so names left by earlier tests do not matter. English has no row in
  // this database, which shows that the lookup reads only the cache.
  setLanguageNames([{ id: 'en', name: 'English' }]);
  const french = languages.create({ name: 'French' });
  const welsh = languages.create({ name: 'Welsh' });
  languages.update(french.id, { name: 'Français' });
  languages.remove(welsh.id);
  expect(['en', french.id, welsh.id].map(getLanguageName)).toEqual(['English', 'Français', '']);
});
