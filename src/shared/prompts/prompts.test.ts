/*
 * Pins down three derivations: the key of an input, the components that a template includes, and
 * the aliases under which a template reaches its inputs. Lists are compared as a whole, so their
 * order and any duplicates matter.
 */
import { expect, test } from 'vitest';
import { extractIncludeReferences } from './includes';
import { buildInputAliases, reservedTemplateNames } from './input-aliases';
import { inputKeyOf } from './input-keys';

// A blank key counts as missing, and the name takes its place. Only the first letter of the name
// becomes small, so `POV` turns into `pOV`.
test.each([
  [{ key: ' length ', name: 'Target length' }, 'length'],
  [{ key: '  ', name: 'Target length' }, 'targetLength'],
  [{ name: ' Number of words ' }, 'numberOfWords'],
  [{ name: 'POV character' }, 'pOVCharacter'],
  [{ name: 'non-human voice' }, 'non-HumanVoice'],
  [{ key: null, name: null }, ''],
])('%j has the key %j', (input, key) => expect(inputKeyOf(input)).toBe(key));

test('a template names the components that it includes, wherever the language accepts an include', () => {
  // Includes count in conditions, as arguments of other calls and without a closing `{#endif}`.
  // They do not count in strings or comments, after a dot, outside tags or without a properly
  // quoted name.
  const template = `{include("Style")} { include ( "spaced" ) } {include( 'Tone/Dry' )}{include("Style")}
    {#if include("It’s (almost) one")}{removeWhitespace("include('no')", include("Inner"))}{#endif}
    {include("mixed')} {include(style)} {novel.include("no")} {! include("no") !} include("no")
    {#if a}{include("Last")}`;
  const names = ['Style', 'spaced', 'Tone/Dry', 'It’s (almost) one', 'Inner', 'Last'];
  expect(extractIncludeReferences(template)).toEqual(names);
  expect(extractIncludeReferences(null)).toEqual([]);
});

test('a template can use an input’s key and name, unless they are taken or invalid', () => {
  const inputs = [
    { id: 'style', key: 'style', name: 'Writing Style' },
    { id: 'twin', key: 'style', name: 'Tone' },
    { id: 'scene', name: 'Scene' },
    { id: 'is', key: 'is', name: 'Скільки слів' },
    { id: 'empty', name: 'Length' },
  ];
  const values = new Map<string, unknown>([
    ['style', 'dry'],
    ['twin', null],
    ['is', 1],
  ]);
  const names = ({ aliases }: ReturnType<typeof buildInputAliases>) =>
    aliases.map(({ alias, input }) => `${alias} of ${input.id}`);
  // `twin` repeats the key of `style`, so only its name gives an alias.
  expect(names(buildInputAliases(inputs))).toEqual([
    'style of style',
    'writingStyle of style',
    'tone of twin',
    'length of empty',
  ]);
  // `empty` has an alias but no entry in `values`, so it is left out, while the null of `twin` is
  // kept.
  expect([...buildInputAliases(inputs, values).aliasValues]).toEqual([
    ['style', 'dry'],
    ['writingStyle', 'dry'],
    ['tone', null],
  ]);
  expect(reservedTemplateNames).toHaveLength(31);
});
