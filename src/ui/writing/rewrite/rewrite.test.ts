import { expect, test } from 'vitest';
import { editorSchemas } from '#shared/documents/editor-schema';
import type { Prompt } from '#shared/records/prompts';
import { paragraph } from '../../../../test/support/small-novel';
import { readPassage, rewriteSceneSegments } from './passages';
import { mapRewriteInputs } from './rewrite-inputs';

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
  expect(Object.values(mapRewriteInputs(prompt, [prompt], request))).toEqual(values);
});
