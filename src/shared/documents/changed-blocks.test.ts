/*
 * Packs the known text of a save as its difference to the new content, checks which blocks are
 * still sent whole, and unpacks it to the same save again.
 */
import { expect, it } from 'vitest';
import { packKnownText, unpackKnownText } from './changed-blocks';

/**
 * The first letter is the id, so "a!" is a changed block "a", and "a a b" has one id twice.
 */
const text = (words: string) => ({
  type: 'doc',
  content: (words.match(/\S+/g) ?? []).map((word) => ({
    type: 'paragraph',
    attrs: { id: word[0] },
    content: [{ type: 'text', text: word }],
  })),
});

it.each([
  ['a b c d', 'a b c d', ''],
  ['a b c d', 'a b d', 'c'],
  ['a d', 'a b c d', ''],
  ['a b c', 'a! b c! d e', 'a c'],
  ['a b c', 'c a b', ''],
  ['a a b', 'a b', ''],
  ['', 'a b', ''],
  ['a b', '', 'a b'],
])('of the known text "%s", a save of "%s" contains only the blocks "%s"', (known, now, sent) => {
  const save = { content: text(now), edit: { known: text(known), isAhead: true } };
  // The trip through JSON drops the undefined `known`, so unpacking has only the blocks and ranges
  // to work with.
  const packed = JSON.parse(JSON.stringify(packKnownText(save)));
  // Ranges are arrays and are left out here. Known "a b c" against "a! b c! d e" packs to a, [1,
  // 2], c, which leaves "a c".
  expect(packed.edit.knownBlocks.filter((part: unknown) => !Array.isArray(part))).toEqual(text(sent).content);
  expect(unpackKnownText(packed)).toEqual(save);
});
