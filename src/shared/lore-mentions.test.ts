/*
 * Checks which names of lore entries are found in a text. A table runs findLoreMentions on small
 * lists of entries and compares the mentions by entry id and matched text. Two further tests cover
 * names that are too long and entries that give no name at all.
 */
import { expect, test } from 'vitest';
import { findLoreMentions, type NamedEntry } from './lore-mentions';

/**
 * Sets no state, which the matcher treats as active. The last parameter accepts only 'visible', so
 * a test that needs another value spreads an entry and overrides the field.
 */
const entry = (
  id: string,
  name: string,
  aliases: string[] = [],
  aiVisibility = 'visible' as const,
): NamedEntry => ({
  id,
  name,
  aliases,
  aiVisibility,
});

// Expected mentions are written as id:text, in the order of the text. In 'Dr.(Who) (Who)' the
// first mention ends at 3, exactly where the next name starts, so that name is skipped; the second
// '(Who)' starts at 9 and counts.
test.each<[string, ReturnType<typeof entry>[], string, string[]]>([
  [
    'whole words in any case',
    [entry('a', 'Ann')],
    "Ann's, ANN2 Jo-Ann Ann-Marie Annabel",
    ['a:Ann', 'a:ANN'],
  ],
  [
    'the first of two matching names in the list',
    [entry('a', 'Ann'), entry('m', 'Ann Marie')],
    'Ann Marie',
    ['a:Ann'],
  ],
  [
    'the longer one where it is listed first',
    [entry('m', 'Ann Marie'), entry('a', 'Ann')],
    'Ann Marie, Ann M.',
    ['m:Ann Marie', 'a:Ann'],
  ],
  [
    'a longer name where the shorter does not fit',
    [entry('a', 'Ann'), entry('b', 'Annabel')],
    'Annabel',
    ['b:Annabel'],
  ],
  [
    'names that share a beginning',
    [entry('a', 'Anton', ['Anya']), entry('b', 'Andrew')],
    'Anya Andrew',
    ['a:Anya', 'b:Andrew'],
  ],
  ['special characters as they are', [entry('d', 'Dr. (Who?)')], 'Dr. (Who?) DrX (Who', ['d:Dr. (Who?)']],
  ['the later entry of one name', [entry('a', 'Fox'), entry('b', 'fox')], 'The Fox', ['b:Fox']],
  ['a name that ends with a space in its field', [entry('a', 'Ann ', [' '])], 'Ann ran.', ['a:Ann']],
  ['Cyrillic names', [entry('o', 'Олена')], 'олена, Оленакс', ['o:олена']],
  [
    'a name with every apostrophe',
    [entry('d', "Дар'я"), entry('o', 'O’Hara')],
    "Дар’я, Дарʼя, Дар'я, O'Hara’s",
    ['d:Дар’я', 'd:Дарʼя', "d:Дар'я", "o:O'Hara"],
  ],
  [
    'a name with a no-break space or any hyphen',
    [entry('p', 'Marco Polo'), entry('a', 'Ann-Marie')],
    'Marco\u00a0Polo, Ann\u2011Marie and Ann\u2010Marie sail.',
    ['p:Marco\u00a0Polo', 'a:Ann\u2011Marie', 'a:Ann\u2010Marie'],
  ],
  [
    'no name before or after the apostrophe inside a Ukrainian word',
    [entry('y', 'Яна', ['Яну']), entry('l', 'Лук')],
    "Мар'яна, Мар’яну й Лук'ян бачать: 'Яна' взяла лук.",
    ['y:Яна', 'l:лук'],
  ],
  [
    'an archived entry only if no active one has the name',
    [
      { ...entry('a', 'Ann', ['Nan']), state: 'archived' },
      entry('b', 'Ann'),
      { ...entry('c', 'Ann'), state: 'archived' },
    ],
    'Ann Nan',
    ['b:Ann', 'a:Nan'],
  ],
  ['a name after words that end or begin with it', [entry('a', 'Ann')], 'JoAnn Anna Ann', ['a:Ann']],
  [
    'no name directly after another',
    [entry('a', 'Dr.'), entry('b', '(Who)')],
    'Dr.(Who) (Who)',
    ['a:Dr.', 'b:(Who)'],
  ],
  [
    'neighbours with one space between',
    [entry('a', 'Ann'), entry('b', 'Bo')],
    'Ann Bo Ann',
    ['a:Ann', 'b:Bo', 'a:Ann'],
  ],
])('finds %s', (_, entries, text, expected) => {
  const mentions = findLoreMentions(text, entries);
  expect(mentions.map(({ loreEntryId, matchedText }) => `${loreEntryId}:${matchedText}`)).toEqual(expected);
  for (const { startIndex, endIndex, matchedText } of mentions) {
    // Offsets refer to the text as passed in, although the search runs on a copy with plain
    // characters.
    expect(text.slice(startIndex, endIndex)).toBe(matchedText);
  }
});

test('finds the names of an entry that also has a chapter among its aliases', () => {
  // The text has 27,000 characters, and the two aliases made from it share the first 26,999.
  // namesOf drops both because they exceed 200; otherwise joinNames would go one call deeper for
  // each shared character.
  const chapter = 'Ann walked along the weir. '.repeat(1000);
  const mentions = findLoreMentions(chapter, [entry('a', 'Ann', [chapter, `${chapter}!`])]);
  expect(mentions).toHaveLength(1000);
});

test('ignores entries that are only attached manually, and entries without a name', () => {
  const byHand = { ...entry('a', 'Ann', ['Nan']), aiVisibility: 'manual' as const };
  // No name is left to search for, so the matcher holds a null pattern and findMentions returns
  // early.
  expect(findLoreMentions('Ann and Nan', [byHand, entry('b', '')])).toEqual([]);
});
