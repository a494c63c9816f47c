/*
 * Checks three steps of a rewriting that need no running editor or model: dividing a scene into
 * parts, filling the inputs of a prompt, and choosing the default prompt. The scene is built from
 * JSON with the editor's schema, and the prompts are minimal objects with just the fields the
 * functions read.
 */
import { expect, test } from 'vitest';
import { editorSchemas } from '#shared/documents/editor-schema';
import type { Prompt } from '#shared/records/prompts';
import { paragraph } from '../../../../test/support/small-novel';
import { readPassage, rewriteSceneSegments } from './passages';
import { mapRewriteInputs } from './rewrite-inputs';
import { defaultRewritePrompt } from './rewrite-prompts';

const block = (type: string, words: string, attrs = {}) => ({
  type,
  attrs,
  content: paragraph(words).content,
});

test('a scene is rewritten except for its beats and hidden sections', () => {
  const doc = editorSchemas.scene.nodeFromJSON({
    type: 'doc',
    content: [
      ...paragraph('One.').content!,
      ...paragraph('Two.').content!,
      block('beat', 'Go on.'),
      block('collapsible', 'Open.'),
      block('collapsible', 'Secret.', { hideFromAi: true }),
      { type: 'paragraph' },
      block('beat', 'And on.'),
      ...paragraph('Last.').content!,
      {
        type: 'collapsible',
        content: [
          ...paragraph('Within.').content!,
          block('beat', 'Go on there.'),
          ...paragraph('Behind.').content!,
        ],
      },
    ],
  });
  const read = rewriteSceneSegments(doc).map((segment) => readPassage(doc, segment).sourceText);
  // `One.` and `Two.` adjoin, so they form one part. The empty paragraph yields none, as it has no
  // text. The last section holds a beat, so it is entered, and `Within.` does not join `Last.`
  // even though no beat stands between them.
  expect(read).toEqual(['One.\n\nTwo.', 'Open.', 'Last.', 'Within.', 'Behind.']);
});

test.each([
  [
    ['Passage', 'Goal'],
    ['source', 'shorter'],
  ],
  [
    ['First', 'Second'],
    ['source', 'shorter'],
  ],
  [
    ['Text to rewrite', 'Tone'],
    ['source', ''],
  ],
  [
    ['Goal', 'Excerpt', 'Target scope'],
    ['shorter', 'source', 'selection'],
  ],
])('a prompt that asks for %j gets %j', (names, values) => {
  const inputs = names.map((name) => ({
    id: name,
    name,
    type: 'custom_content',
    settings: { allowCustom: true },
  }));
  const prompt = { id: 'prompt', name: 'Rewrite', inputs, messages: [] } as unknown as Prompt;
  const request = { source: 'source', instruction: ' shorter ', scope: 'selection' } as const;
  // The values are compared in key order, so the defaults must already hold the keys in the order
  // of the inputs. In the last case the passage is assigned first but belongs to the second input.
  expect(Object.values(mapRewriteInputs(prompt, [prompt], request))).toEqual(values);
});

test.each([
  ['make_longer', ['correct', 'rewrite copy', 'own', 'expand', 'rewrite'], 'rewrite'],
  ['make_longer', ['correct', 'own', 'expand', 'shorten'], 'expand'],
  ['make_shorter', ['correct', 'own', 'expand', 'shorten'], 'shorten'],
  ['custom', ['correct', 'own', 'expand', 'shorten'], 'own'],
  ['make_longer', ['correct', 'shorten'], undefined],
] as const)('without a choice, "%s" with the prompts %j asks %s', (mode, ids, expected) => {
  const libraryPromptIds: Record<string, string | null> = {
    own: null,
    rewrite: 'prompt_lib_rewrite',
    'rewrite copy': 'prompt_lib_rewrite',
  };
  const prompts = ids.map((id) => {
    // The fallback applies to undefined, not to `null`: `own` stays without a library id, while
    // `expand` gets `prompt_lib_rewrite_expand`.
    const { [id]: libraryPromptId = `prompt_lib_rewrite_${id}` } = libraryPromptIds;
    return { id, libraryPromptId, createdAt: '2026-05-01' } as Prompt;
  });
  expect(defaultRewritePrompt(prompts, mode)?.id).toBe(expected);
});
