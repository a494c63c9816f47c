import { expect, it } from 'vitest';
import { packKnownText, unpackKnownText } from './changed-blocks';

const blocks = Object.fromEntries(
  [...'abcd'].map((letter) => [letter, { type: 'paragraph', content: [{ type: 'text', text: letter }] }]),
);
const text = (letters: string) => ({ type: 'doc', content: [...letters].map((letter) => blocks[letter]) });

it.each([
  ['abcd', 'abcd', ''],
  ['abcd', 'abd', 'c'],
  ['ad', 'abcd', ''],
  ['aba', 'aa', 'b'],
  ['aab', 'ab', 'a'],
  ['abc', 'dbd', 'abc'],
  ['', 'ab', ''],
  ['ab', '', 'ab'],
])('of the known text "%s", a save of "%s" contains only the blocks "%s"', (known, now, sent) => {
  const save = { content: text(now), edit: { known: text(known), isAhead: true } };
  const packed = JSON.parse(JSON.stringify(packKnownText(save)));
  expect(packed.edit.knownBlocks.blocks).toEqual(text(sent).content);
  expect(unpackKnownText(packed)).toEqual(save);
});
