/*
 * Checks the locale files against each other and against the source code of the pages. The nested
 * JSON is flattened into one map per language, from whole key to text, and the sources are loaded
 * as raw strings that regular expressions search for keys. Each check collects the offending keys
 * and expects an empty list, so a failure prints what to repair.
 */
import { describe, expect, test } from 'vitest';
import { LoreEntryType } from '#shared/records/lore';

type Texts = { [name: string]: string | Texts };

const files = import.meta.glob('./locales/*/*.json', {
  eager: true,
  import: 'default',
}) as Record<string, Texts>;
const sources = import.meta.glob(['../**/*.{ts,tsx}', '!../**/*.test.{ts,tsx}'], {
  eager: true,
  import: 'default',
  query: '?raw',
}) as Record<string, string>;

/**
 * Goes down until it meets strings and joins the names on the way with dots: `{ composer: { send:
 * 'Send' } }` with the path `chat` gives `['chat.composer.send', 'Send']`.
 */
function leaves(texts: Texts, path: string): [key: string, text: string][] {
  return Object.entries(texts).flatMap(([name, value]) =>
    typeof value === 'string'
      ? [[`${path}.${name}`, value] as [string, string]]
      : leaves(value, `${path}.${name}`),
  );
}

/**
 * The file name is the first part of a key: `./locales/en/chat.json` is cut to `chat`.
 */
function textsOf(language: string): Map<string, string> {
  const folder = `./locales/${language}/`;
  const families = Object.entries(files).filter(([file]) => file.startsWith(folder));
  return new Map(
    families.flatMap(([file, texts]) => leaves(texts, file.slice(folder.length, -'.json'.length))),
  );
}

const english = textsOf('en');
const ukrainian = textsOf('uk');
/**
 * Only the opening braces and the name are compared, once each and sorted, so a translation may
 * reorder or repeat its values.
 */
const placeholders = (text: string) => [...new Set(text.match(/{{\w+/g))].sort();
const plural = /_(zero|one|few|many|other)$/;

describe.each([
  ['English', english],
  ['Ukrainian', ukrainian],
])('%s texts', (_, texts) => {
  test('are not empty', () => {
    // Without this, a glob that finds no files would let the checks below pass on an empty map.
    expect(texts.size).toBeGreaterThan(0);
    expect([...texts].filter(([, text]) => text.trim() === '')).toEqual([]);
  });

  test('have either no plural forms or all of them', () => {
    const counted = new Set(
      [...texts.keys()].filter((key) => plural.test(key)).map((key) => key.replace(plural, '')),
    );
    // English needs `few` and `many` too, although its own plural rules do not choose them. `zero`
    // marks a key as plural but is not required.
    const missing = [...counted].flatMap((key) =>
      ['one', 'few', 'many', 'other'].map((form) => `${key}_${form}`).filter((form) => !texts.has(form)),
    );
    expect(missing).toEqual([]);
  });
});

test('a Ukrainian text translates an English one and keeps its placeholders', () => {
  // The Ukrainian form for 1 is also used for 21, so it needs the number that English may leave out.
  const original = (key: string) => english.get(key.replace(plural, '_other')) ?? '{{no English text}}';
  // A key without an English text is compared with `{{no`, which its own placeholders do not
  // match, so it is reported too. The arrays become strings because two arrays are never equal by
  // `!==`.
  const strays = [...ukrainian].filter(
    ([key, text]) => `${placeholders(text)}` !== `${placeholders(original(key))}`,
  );
  expect(strays).toEqual([]);
});

test('every type of lore entry has its names', () => {
  const keys = LoreEntryType.options.flatMap((type) => [
    `floaters.types.${type}`,
    `lore.sidebar.entryTypes.${type === 'lore' ? 'world' : type}`,
    `lore.sidebar.groups.${type}`,
    `prompts.contentSelectionMenu.types.${type}`,
  ]);
  expect(keys.filter((key) => !english.has(key))).toEqual([]);
});

test('every key in the code exists', () => {
  // The texts under `ra` can come from react-admin's own messages, which these maps do not hold.
  const families = [...new Set([...english.keys()].map((key) => key.split('.')[0]))].filter(
    (name) => name !== 'ra',
  );
  // Storage keys and the actions of the history look like keys of texts.
  const actions = new Set(
    Object.values(sources).flatMap((source) => [...source.matchAll(/'([\w.]+)':/g)].map((match) => match[1])),
  );
  // The argument of `useTexts(` is skipped because it names a group, not a whole key.
  const keyPattern = new RegExp(
    `(?<!storageKey = |useTexts\\()['"]((?:${families.join('|')})\\.[\\w.-]+)['"]`,
    'g',
  );
  // A key with the end `close_action_command` makes `close`, `close_action` and the whole name
  // known.
  const keys = [...english.keys()];
  // The code may use a key without the suffix for its context or count.
  const known = new Set(
    keys.flatMap((key) => key.split('_').map((_, end, parts) => parts.slice(0, end + 1).join('_'))),
  );

  const unknown = Object.entries(sources).flatMap(([file, source]) =>
    [...source.matchAll(keyPattern)]
      .map((match) => match[1] as string)
      .filter((key) => !known.has(key) && !actions.has(key))
      .map((key) => `${file}: ${key}`),
  );
  expect(unknown).toEqual([]);
});

test('every name in a group of texts exists', () => {
  // Plural texts are requested without their suffix. `_other` is enough here, because another test
  // demands the remaining forms.
  const isText = (key: string) => english.has(key) || english.has(`${key}_other`);
  const unknown = Object.entries(sources).flatMap(([file, source]) => {
    // A file may use several groups, and the search cannot tell which one a `text(...)` call
    // belongs to, so a name passes when one of them has it.
    const groups = [...source.matchAll(/useTexts\('([\w.]+)'\)/g)].map((match) => match[1]);
    const names = groups.length
      ? [...source.matchAll(/\btext\(\s*'([\w.]+)'/g)].map((match) => match[1])
      : [];
    return names
      .filter((name) => !groups.some((group) => isText(`${group}.${name}`)))
      .map((name) => `${file}: ${name}`);
  });
  expect(unknown).toEqual([]);
});
