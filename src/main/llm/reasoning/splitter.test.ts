import { expect, test } from 'vitest';
import type { ModelTraits } from '#shared/records/models';
import { createReasoningSplitter } from './splitter';

/** What comes of a text that arrives in these pieces. */
function split(traits: ModelTraits, pieces: Iterable<string>) {
  const splitter = createReasoningSplitter({ traits });
  const splits = [...pieces].map((piece) => splitter.process(piece));
  splits.push(splitter.flush());
  return {
    output: splits.map(({ output }) => output).join(''),
    reasoning: splits.map(({ reasoning }) => reasoning).join(''),
    detectedTraits: splits.at(-1)!.detectedTraits,
  };
}

const harmony: ModelTraits = { reasoningWrapper: 'harmony' };
const thinkTag: ModelTraits = { reasoningWrapper: 'think-tag' };
const detectedTag = (name: string): ModelTraits => ({
  ...thinkTag,
  reasoningTag: { start: `<${name}>`, end: `</${name}>` },
});

test.each<[string, ModelTraits, string, string, string, ModelTraits?]>([
  [
    'two channels, and what stands beside them',
    harmony,
    '<|start|>assistant<|channel|>analysis<|message|>A plan.<|end|>stray<|channel|>final<|message|>It <|end|> was.',
    'It <|end|> was.',
    'A plan.',
  ],
  ['channels that never come', harmony, 'It was a dark night.', 'It was a dark night.', ''],
  ['thoughts that never end', harmony, '<|channel|>analysis<|message|>Hm <|en', '', 'Hm <|en'],
  [
    'channels of an unknown model',
    {},
    '<|channel|>analysis<|message|>A<|channel|>final<|message|>B',
    'B',
    'A',
    harmony,
  ],
  [
    'thoughts between tags',
    thinkTag,
    'Well. <think depth="2">One</think>Two<think>three</think> <b>four</b>',
    'Well. Two <b>four</b>',
    'Onethree',
  ],
  ['an answer that begins unasked', thinkTag, '<think>One <Answer lang="en">Two</think>.', 'Two.', 'One '],
  ['an unknown model that thinks', {}, '<think>One</think>Two', 'Two', 'One', detectedTag('think')],
  [
    'the longer tag is a tag of its own',
    {},
    '<thinking>One </think> </thinking>Two',
    'Two',
    'One </think> ',
    detectedTag('thinking'),
  ],
  ['thoughts without a beginning', {}, 'One</think>Two', 'OneTwo', '', detectedTag('think')],
  ['a smaller sign in prose', {}, 'a < b, <thin ice> <think', 'a < b, <thin ice> <think', ''],
  [
    'tags of its own',
    { ...thinkTag, reasoningTag: { start: '[T]', end: '\n\n' } },
    'One\n\n[T]two\n\nthree',
    'One\n\nthree',
    'two',
  ],
  [
    'a model that marks nothing',
    { reasoningWrapper: 'none' },
    '<think>One</think>',
    '<think>One</think>',
    '',
  ],
  ['who speaks', { family: 'gpt-oss' }, '<|start|>assistant\r\nHello', 'Hello', ''],
  ['who might speak', { family: 'gpt-oss' }, '<|start|>ass', '<|start|>ass', ''],
])('%s', (_, traits, text, output, reasoning, detectedTraits) => {
  const expected = { output, reasoning, detectedTraits };
  expect(split(traits, [text])).toEqual(expected);
  expect(split(traits, text)).toEqual(expected);
  expect(split(traits, text.match(/.{1,7}/gs)!)).toEqual(expected);
});

test('only what may be a mark waits', () => {
  const splitter = createReasoningSplitter({ traits: {} });
  expect(splitter.process('It was <').output).toBe('It was ');
  expect(splitter.process('i>late</i>').output).toBe('<i>late</i>');
});
