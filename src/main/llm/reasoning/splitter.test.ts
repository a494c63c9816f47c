/*
 * Runs the reasoning splitter over whole turns and checks which text ends up as answer, which as
 * reasoning, and which format is detected. A table feeds every text in three different cuts,
 * because markers may be torn apart anywhere in a stream and the result must not depend on it. The
 * later tests call the splitter directly where its options or a single return value matter. Each
 * turn gets its own splitter, as its state carries over between calls.
 */
import { expect, test } from 'vitest';
import type { ModelTraits } from '#shared/records/models';
import { createReasoningSplitter } from './splitter';

/** The parts of a text that arrives in these pieces. */
function split(traits: ModelTraits, pieces: Iterable<string>) {
  const splitter = createReasoningSplitter({ traits });
  const splits = [...pieces].map((piece) => splitter.process(piece));
  splits.push(splitter.flush());
  // The splitter repeats detected traits in each later split, and `flush` may be the first to
  // report them, so the last split is the one to read.
  const parts = { output: '', reasoning: '', detectedTraits: splits.at(-1)!.detectedTraits };
  for (const { output, reasoning, takesOutput } of splits) {
    // An end tag without a beginning turns earlier output into reasoning. For "One</think>Two" in
    // single characters, "One" has already been collected as output when the tag completes, and
    // moves over here. In one piece nothing was collected yet, and the split itself brings "One"
    // as reasoning.
    if (takesOutput) [parts.output, parts.reasoning] = ['', parts.output];
    parts.reasoning += reasoning;
    parts.output += output;
  }
  return parts;
}

const harmony: ModelTraits = { reasoningWrapper: 'harmony' };
const thinkTag: ModelTraits = { reasoningWrapper: 'think-tag' };
const thinkTags = { start: '<think>', end: '</think>' };
const begunInPrompt: ModelTraits = { ...thinkTag, reasoningTag: { start: '', end: '</think>' } };
const detectedTag = (name: string): ModelTraits => ({
  ...thinkTag,
  reasoningTag: { start: `<${name}>`, end: `</${name}>` },
});

// The columns are title, known traits, text, answer, reasoning and detected traits. In the row
// without reasoning, "Two" is expected twice: it streams as reasoning, and as no marker follows,
// `flush` returns it again as the answer.
test.each<[string, ModelTraits, string, string, string, ModelTraits?]>([
  [
    'two channels and stray text between them',
    harmony,
    '<|start|>assistant<|channel|>analysis<|message|>A plan.<|end|>stray<|channel|>final<|message|>It <|end|> was.',
    'It <|end|> was.',
    'A plan.',
  ],
  ['harmony without any channel', harmony, 'It was a dark night.', 'It was a dark night.', ''],
  ['reasoning that never ends', harmony, '<|channel|>analysis<|message|>Hm <|en', '', 'Hm <|en'],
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
  [
    'an answer tag without the end of the reasoning',
    thinkTag,
    '<think>One <Answer lang="en">Two</think>.',
    'Two.',
    'One ',
  ],
  ['an unknown model that thinks', {}, '<think>One</think>Two', 'Two', 'One', detectedTag('think')],
  [
    '`thinking` is not taken for `think`',
    {},
    '<thinking>One </think> </thinking>Two',
    'Two',
    'One </think> ',
    detectedTag('thinking'),
  ],
  [
    'tags in brackets',
    {},
    '[THINK]One[/THINK]Two [or three]',
    'Two [or three]',
    'One',
    { ...thinkTag, reasoningTag: { start: '[THINK]', end: '[/THINK]' } },
  ],
  ['tags with a colon', {}, '<seed:think>One</seed:think>Two', 'Two', 'One', detectedTag('seed:think')],
  ['reasoning that began in the prompt', {}, 'One</think>Two</think>', 'Two', 'One', begunInPrompt],
  ['the same of a model with tags', thinkTag, 'One</think>Two', 'Two', 'One', begunInPrompt],
  ['the next answer of that model', begunInPrompt, 'One</think>Two', 'Two', 'One'],
  ['its answer with both tags', begunInPrompt, '<think>One</think>Two', 'Two', 'One'],
  ['its answer without reasoning', begunInPrompt, 'Two', 'Two', 'Two', { reasoningTag: thinkTags }],
  ['a smaller sign in prose', {}, 'a < b, <thin ice> <think', 'a < b, <thin ice> <think', ''],
  [
    'custom tags',
    { ...thinkTag, reasoningTag: { start: '[T]', end: '\n\n' } },
    'One\n\n[T]two\n\nthree',
    'One\n\nthree',
    'two',
  ],
  ['a model without markers', { reasoningWrapper: 'none' }, '<think>One</think>', '<think>One</think>', ''],
  ['a role header at the start', { family: 'gpt-oss' }, '<|start|>assistant\r\nHello', 'Hello', ''],
  ['the beginning of a role header only', { family: 'gpt-oss' }, '<|start|>ass', '<|start|>ass', ''],
])('%s', (_, traits, text, output, reasoning, detectedTraits) => {
  const expected = { output, reasoning, detectedTraits };
  expect(split(traits, [text])).toEqual(expected);
  // A string iterates by character, so each marker arrives in as many pieces as it has characters.
  expect(split(traits, text)).toEqual(expected);
  // The `s` flag lets the dot match line breaks, which would otherwise vanish from the pieces.
  expect(split(traits, text.match(/.{1,7}/gs)!)).toEqual(expected);
});

test('reasoning that was cut off is no answer', () => {
  const splitter = createReasoningSplitter({ traits: begunInPrompt });
  expect(splitter.process('One').reasoning).toBe('One');
  // Without `isCutOff`, the same `flush` would return "One" as the answer, since no marker has
  // come.
  expect(splitter.flush({ isCutOff: true })).toEqual({ output: '', reasoning: '' });
});

test.each<[string, ModelTraits]>([
  ['an unknown model', {}],
  ['a model with tags', thinkTag],
  ['a model whose prompt begins the reasoning', begunInPrompt],
])('%s may quote the tags that it has read', (_, traits) => {
  const splitter = createReasoningSplitter({ traits, mayQuote: true });
  const text = 'The robot said <think> and </think>.';
  const reasoning = 'I plan.';
  // With an empty start tag the splitter begins inside the reasoning, so the text needs no opening
  // tag.
  const begin = traits === begunInPrompt ? '' : '<think>';
  expect(splitter.process(`${begin}${reasoning}</think>\n${text}`)).toMatchObject({
    output: `\n${text}`,
    reasoning,
  });
  // `isOff` makes even the model with the empty start tag begin outside the reasoning. The first
  // visible character then ends the search for markers, and the quoted tags stay in the text.
  const withoutReasoning = createReasoningSplitter({ traits, mayQuote: true, isOff: true });
  expect(withoutReasoning.process(text).output).toBe(text);
});

test.each([{}, harmony, thinkTag, begunInPrompt])(
  'after reasoning that was reported apart, the text is the answer: %j',
  (traits) => {
    const splitter = createReasoningSplitter({ traits, isApart: true });
    // The end tag is dropped, but the text before it stays the answer, unlike after an end tag
    // that closes unopened reasoning.
    expect(splitter.process('It was late.</think>')).toEqual({ output: 'It was late.', reasoning: '' });
  },
);

test('only text that may begin a marker is held back', () => {
  const splitter = createReasoningSplitter({ traits: {} });
  // A lone "<" may still become a tag or a channel marker. The "i" that follows rules out all of
  // them, so both are released together.
  expect(splitter.process('It was <').output).toBe('It was ');
  expect(splitter.process('i>late</i>').output).toBe('<i>late</i>');
});
