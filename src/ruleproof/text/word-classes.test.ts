/*
 * Checks that the language model loads late, by watching Node's cache of required modules, and
 * that readClasses gives one letter for each word, even a hyphenated one.
 */
import { createRequire } from 'node:module';
import { expect, it, vi } from 'vitest';
import { readClasses } from './word-classes';

const { cache } = createRequire(import.meta.url);
const loadedModels = () => Object.keys(cache).filter((file) => file.includes('wink-eng-lite'));

it('loads the language model with the first English sentence, and never for another language', async () => {
  // Other tests in this process may have loaded the model already.
  vi.resetModules();
  // Resetting the modules gives the next import an unset readTags, but leaves Node's own cache as
  // it is. Without this loop, a model loaded earlier would still be listed and the check for an
  // empty list would fail.
  for (const file of loadedModels()) delete cache[file];
  const { createTool } = await import('..');
  const [english, ukrainian] = await Promise.all(
    ['en-US', 'uk-UA'].map((language) =>
      createTool({ language, assets: { rootPath: 'test/fixtures/grammar' } }),
    ),
  );
  english!.checkDetailed('Warmup');
  ukrainian!.checkDetailed('Старий дім стояв на горі, і ніхто в ньому не жив.');
  expect(loadedModels()).toEqual([]);
  english!.checkDetailed('The old house stood on a hill.');
  expect(loadedModels()).not.toEqual([]);
});

it.each([
  ['the old man sleeps', 'danv'],
  ['they don’t know her brother', 'oxvdn'],
  ['he saw her again', 'ovor'],
  ['a well-known follow-up', 'dan'],
])('reads the class of each word: %s', (text, classes) => {
  expect(readClasses(text.split(' '))).toBe(classes);
});
