import { createRequire } from 'node:module';
import { expect, it } from 'vitest';
import { createTool } from '..';
import { readClasses } from './word-classes';

const isLoaded = () =>
  Object.keys(createRequire(import.meta.url).cache).some((file) => file.includes('wink-eng-lite'));

it('loads the language model with the first English sentence, and never for another language', async () => {
  const [english, ukrainian] = await Promise.all(
    ['en-US', 'uk-UA'].map((language) =>
      createTool({ language, assets: { rootPath: 'test/fixtures/grammar' } }),
    ),
  );
  english!.checkDetailed('Warmup');
  ukrainian!.checkDetailed('Старий дім стояв на горі, і ніхто в ньому не жив.');
  expect(isLoaded()).toBe(false);
  english!.checkDetailed('The old house stood on a hill.');
  expect(isLoaded()).toBe(true);
});

it.each([
  ['the old man sleeps', 'danv'],
  ['they don’t know her brother', 'oxvdn'],
  ['he saw her again', 'ovor'],
  ['a well-known follow-up', 'dan'],
])('reads the class of each word: %s', (text, classes) => {
  expect(readClasses(text.split(' '))).toBe(classes);
});
