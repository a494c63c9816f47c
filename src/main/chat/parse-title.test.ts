/*
 * Feeds `parseAutoTitle` answers that range from proper JSON to loose prose, together with answers
 * that hold no usable title and must give null.
 */
import { expect, test } from 'vitest';
import { parseAutoTitle } from './parse-title';

const fence = '```';

test.each([
  ['{"title": "The Ring in the Weir."}', 'The Ring in the Weir'],
  [`${fence}json\n{"title": "'Who  did\\nit?'", "why": 1}\n${fence}`, 'Who did it'],
  ['Sure! {"title":"A Cook’s Alibi"} Anything else?', 'A Cook’s Alibi'],
  [`{"title": "${'Long '.repeat(18)}"}`, 'Long '.repeat(16).trim()],
  ['{"title": "First try", "title": "A Broken Answer"', 'A Broken Answer'],
  ['Here you are.\n  Title – The Ferryman Knows\nGood luck', 'The Ferryman Knows'],
  ['The user says "who did it at the weir", so maybe "The Ring in the Weir".', 'The Ring in the Weir'],
  ['Options: “A Ring at Night” or “A Cook at Night”', 'A Cook at Night'],
  ["Maybe 'Anna's River at Night'", "Anna's River at Night"],
  ["Anna's River and Bob's Boat", null],
  [`Title: ${'a'.repeat(79)}🌊🌊`, `${'a'.repeat(79)}🌊`],
  ['{"title": ""}', null],
  ['I cannot think of any.', null],
  [' ', null],
])('%j is read as %j', (answer, title) => {
  // In the row with 79 letters and two waves, the limit of 80 counts code points: one whole wave
  // stays, though the result has a `length` of 81.
  expect(parseAutoTitle(answer)).toBe(title);
});
