import { describe, expect, test } from 'vitest';

type Texts = { [name: string]: string | Texts };

const files = import.meta.glob<Texts>('./locales/*/*.json', { eager: true, import: 'default' });
const sources = import.meta.glob<string>(['../**/*.{ts,tsx}', '!../**/*.test.{ts,tsx}'], {
  eager: true,
  import: 'default',
  query: '?raw',
});

function leaves(texts: Texts, path: string): [key: string, text: string][] {
  return Object.entries(texts).flatMap(([name, value]) =>
    typeof value === 'string'
      ? [[`${path}.${name}`, value] as [string, string]]
      : leaves(value, `${path}.${name}`),
  );
}

function textsOf(language: string): Map<string, string> {
  const folder = `./locales/${language}/`;
  const families = Object.entries(files).filter(([file]) => file.startsWith(folder));
  return new Map(
    families.flatMap(([file, texts]) => leaves(texts, file.slice(folder.length, -'.json'.length))),
  );
}

const english = textsOf('en');
const ukrainian = textsOf('uk');
const placeholders = (text: string) => [...new Set(text.match(/{{\w+/g))].sort();
const plural = /_(zero|one|few|many|other)$/;

describe.each([
  ['English', english],
  ['Ukrainian', ukrainian],
])('%s texts', (_, texts) => {
  test('say something', () => {
    expect(texts.size).toBeGreaterThan(0);
    expect([...texts].filter(([, text]) => text.trim() === '')).toEqual([]);
  });

  test('have every plural form once they have one', () => {
    const counted = new Set(
      [...texts.keys()].filter((key) => plural.test(key)).map((key) => key.replace(plural, '')),
    );
    const missing = [...counted].flatMap((key) =>
      ['one', 'few', 'many', 'other'].map((form) => `${key}_${form}`).filter((form) => !texts.has(form)),
    );
    expect(missing).toEqual([]);
  });
});

test('a Ukrainian text translates an English one and keeps its placeholders', () => {
  // Ukrainian says 21 as it says 1: what English leaves out for a single thing has to be told there.
  const original = (key: string) => english.get(key.replace(plural, '_other')) ?? '{{no English text}}';
  const strays = [...ukrainian].filter(
    ([key, text]) => `${placeholders(text)}` !== `${placeholders(original(key))}`,
  );
  expect(strays).toEqual([]);
});

test('every text that a page asks for by name exists', () => {
  const families = [...new Set([...english.keys()].map((key) => key.split('.')[0]))].filter(
    (name) => name !== 'ra',
  );
  // Names of other things look alike: a storage key says so, and an action of the history leads a table somewhere.
  const actions = new Set(
    Object.values(sources).flatMap((source) => [...source.matchAll(/'([\w.]+)':/g)].map((match) => match[1])),
  );
  const asked = new RegExp(`(?<!storageKey = )['"]((?:${families.join('|')})\\.[\\w.-]+)['"]`, 'g');
  const keys = [...english.keys()];
  // A key may stand without the ending that its context or count adds.
  const known = new Set(
    keys.flatMap((key) => key.split('_').map((_, end, parts) => parts.slice(0, end + 1).join('_'))),
  );

  const unknown = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(asked)]
      .map((match) => match[1] as string)
      .filter((key) => !known.has(key) && !actions.has(key))
      .map((key) => `${file}: ${key}`),
  );
  expect(unknown).toEqual([]);
});
