/*
 * Tests completion and problem finding on short templates, with the real language and a schema
 * built from two inputs. `complete` turns a text with a caret mark into an editor state, asks the
 * completion source and returns the labels with the text they would replace. The last table runs
 * `findProblems` on whole documents. Both kinds of test share the schema, so another input there
 * changes the expected counts and names.
 */
import { CompletionContext, type CompletionResult } from '@codemirror/autocomplete';
import { EditorState } from '@codemirror/state';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PromptInput } from '#shared/records/prompts';
import { createTexts } from '../../i18n';
import { tamberPromptCompletionSource } from './completion';
import { findProblems } from './lint';
import { buildPromptEditorContext } from './schema';
import { tamberPromptLanguage } from './template-language';

const { translate } = createTexts('en');
const input = (id: string, key: string | null, name: string) => ({ id, key, name }) as PromptInput;
/**
 * Both inputs have the key `style` on purpose: the name has to be offered once, although two
 * inputs claim it.
 */
const schema = buildPromptEditorContext(
  [input('1', 'style', 'Writing Style'), input('2', 'style', 'Tone')],
  translate,
);

/** Returns the completions at the caret, which is written as `|`. */
function complete(text: string, explicit = false) {
  // The index of the mark is also the caret position once the mark is taken out. Only the first
  // `|` is removed, so a text can hold just one.
  const pos = text.indexOf('|');
  const state = EditorState.create({ doc: text.replace('|', ''), extensions: tamberPromptLanguage });
  const source = tamberPromptCompletionSource(schema, translate);
  const result = source(new CompletionContext(state, pos, explicit)) as CompletionResult | null;
  return result && { replaced: state.sliceDoc(result.from, pos), labels: result.options.map((o) => o.label) };
}

const keywords = ['{#if', '{#elseif', '{#else}', '{#endif}', '{!'];
const sceneTree =
  'number subtitle summary fullText title fullTitle chapter act previous next previousSamePOV nextSamePOV';

test.each([
  ['a {|}', '{', keywords],
  ['a {#e|}', '{#e', keywords],
  ['{scene.previous.ti|}', 'ti', sceneTree.split(' ')],
  ['{scene . previous.|}', '', sceneTree.split(' ')],
  ['{#if lore.|}', '', ['context', 'all']],
])('at %j the editor completes %j with the fitting names', (text, replaced, labels) => {
  expect(complete(text)).toEqual({ replaced, labels });
});

// These cover prose without a brace, a full stop that is no member access, a value without
// members, strings, comments, and the depth at which the chain of previous scenes ends.
// `constructor` exists on any plain JavaScript object and must not pass for a variable.
test.each([
  'In prose|',
  'This is the novel.|',
  '{message.|}',
  '{input("to|")}',
  '{scene.previous.previous.previous.previous.|}',
  '{! about| !}',
  '{constructor.|}',
])('at %j nothing is offered', (text) => {
  expect(complete(text)).toBeNull();
});

test('names are also offered when the machine is too busy to parse with each key', () => {
  // The real function is kept before it is replaced, as the replacement calls it and would
  // otherwise call itself.
  const { create } = EditorState;
  let now = Date.now();
  const creating = vi.spyOn(EditorState, 'create').mockImplementation((config) => {
    // Each look at the clock moves it on by 50 ms, so a parser with a time limit stops early and
    // leaves the tree unfinished. The clock is restored before completion runs, which then has to
    // get the missing part parsed itself.
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += 50));
    const state = create(config);
    clock.mockRestore();
    return state;
  });
  onTestFinished(() => creating.mockRestore());
  expect(complete('Before: {scene.prev|')?.labels).toContain('previous');
});

test('in a tag it offers every function, every part of the story and every input, each once', () => {
  const { labels } = complete('{s|}')!;
  expect(new Set(labels).size).toBe(labels.length);
  // 9 functions of the language, 6 that just prompts have, 11 parts of the story and 3 names for
  // the inputs make 29. The inputs give three names and not four because their key is shared.
  expect(labels).toHaveLength(9 + 6 + 11 + 3);
  expect(labels.slice(-3)).toEqual(['style', 'writingStyle', 'tone']);
  expect(complete('{scene.|}')?.labels).toHaveLength(20);
  expect(complete('prose |', true)?.labels).toEqual(keywords);
});

test.each([
  ['{foo}', ["foo: Variable or function 'foo' is not defined."]],
  ['{message()}', ["message: 'message' is not callable."]],
  ['{lore.context()}', ["context: Property 'context' on 'lore' is not callable."]],
  ['{novel.pages}', ["pages: Property 'pages' does not exist on 'novel'."]],
  ['{scene.previous.pages} {scene.chapter.id} {writingStyle} {scene.id}', []],
  ['{firstWords(textBefore, 5)}{lowercase(message)}{input("tone")}{lore.all(scene)}', []],
  ['{#if isLessThan(wordCount(message), 5)}{dialogueLine.characterName}{#endif}', []],
  ['<a x="{style}">{! <b> !}</b> & < }', []],
  ['{#if style}open', [': Syntax error']],
  ['{#else} {#endif}', ['{#else}: Syntax error', '{#endif}: Syntax error']],
  ['{style', [': Syntax error']],
  ['{lowercase(style}', ["lowercase(style: Expected ')' or ',' in function call."]],
  ['an example: {}', [': Unexpected end of expression. Expected a value, variable, or function call.']],
  ['{prototype}', ["prototype: Variable or function 'prototype' is not defined."]],
])('in %j it finds %j', (doc, problems) => {
  const state = EditorState.create({ doc, extensions: tamberPromptLanguage });
  // Puts the marked text before each message, so the range is tested along with the wording.
  // Nothing before the colon means an empty range, as for the unclosed `{#if style}open`.
  const found = findProblems(state, schema, translate).map(
    ({ from, to, message }) => `${doc.slice(from, to)}: ${message}`,
  );
  expect(found).toEqual(problems);
});
