import { expect, test } from 'vitest';
import { extractIncludeReferences } from './includes';
import { inputKeyOf } from './input-keys';

test.each([
  [{ key: ' length ', name: 'Target length' }, 'length'],
  [{ key: '  ', name: 'Target length' }, 'targetLength'],
  [{ name: ' Number of words ' }, 'numberOfWords'],
  [{ name: 'POV character' }, 'pOVCharacter'],
  [{ name: 'non-human voice' }, 'non-HumanVoice'],
  [{ key: null, name: null }, ''],
])('%j goes by %j', (input, key) => expect(inputKeyOf(input)).toBe(key));

test('a template names the components that it includes', () => {
  const template = `{include("Style")} { include("spaced")} {include( 'Tone/Dry' )}{include("Style")}
    {include("mixed')} {include(style)} {#if a}{include("Last")}{#endif}`;
  expect(extractIncludeReferences(template)).toEqual(['Style', 'Tone/Dry', 'Last']);
  expect(extractIncludeReferences(null)).toEqual([]);
});
