/*
 * Tests how pending text is left out of a revision, put back when an older version is restored,
 * and kept as normal text once accepted. A small line notation builds the documents, and each
 * table row runs through all three steps.
 */
import { expect, test } from 'vitest';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { revisionContent, withPendingTextAccepted, withPendingTextOf } from './scene-text';

/**
 * Builds a scene with a paragraph for each line, `id: text`. Text in brackets, `[call|text]`, is pending text of that
 * request.
 */
const scene = (...lines: string[]): EditorDocument => ({
  type: 'doc',
  content: lines.map((line) => {
    const [, id, words] = /^(\w+): (.*)$/.exec(line)!;
    // Splitting at the brackets puts pending text at odd indexes: `[c|Rain.]` gives '', 'c|Rain.'
    // and ''. The empty pieces are dropped below.
    const pieces = words!.split(/[[\]]/).map((text, index): DocumentNode => {
      const [, callId, said] = /^(\w+)\|(.*)$/.exec(text) ?? [];
      const marks = [{ type: 'aiInteraction', attrs: { callId, isPending: true } }];
      return index % 2 ? { type: 'text', text: said!, marks } : { type: 'text', text };
    });
    return { type: 'paragraph', attrs: { id }, content: pieces.filter(({ text }) => text) };
  }),
});

// In the second row the last block has the id of the request, `c`, so 'Ann' and ' rows.' become
// one paragraph again. In the third, `n` stands between them, and they stay apart.
test.each<[where: string, stored: string[], history: string[], taken: string[]]>([
  [
    'below a beat',
    ['a: Ann.', 'x: [c|Rain.]', 'b: Tom.'],
    ['a: Ann.', 'b: Tom.'],
    ['a: Ann.', 'x: Rain.', 'b: Tom.'],
  ],
  [
    'within a paragraph',
    ['a: Ann', 'x: [c|Rain.]', 'c:  rows.'],
    ['a: Ann rows.'],
    ['a: Ann', 'x: Rain.', 'c:  rows.'],
  ],
  [
    'within a paragraph, beside text that the writer has added',
    ['a: Ann', 'x: [c|Rain.]', 'n: Fog.', 'c:  rows.'],
    ['a: Ann', 'n: Fog.', 'c:  rows.'],
    ['a: Ann', 'x: Rain.', 'n: Fog.', 'c:  rows.'],
  ],
])('pending text %s is in no revision, and stays when an undo restores one', (_, stored, history, taken) => {
  const present = scene(...stored);
  const { contentJson, contentHash } = revisionContent(present);
  expect(contentJson).toEqual(scene(...history));
  expect(contentHash).toBe(revisionContent(scene(...history)).contentHash);
  const revision = scene('a: Bea.', 'b: Tim.');
  // Block `x` follows `a` in the present scene, so it is added after the `a` of the revision,
  // although the text there differs.
  const restored = JSON.parse(withPendingTextOf(JSON.stringify(present), JSON.stringify(revision))!);
  expect(restored).toEqual(scene('a: Bea.', 'x: [c|Rain.]', 'b: Tim.'));
  expect(revisionContent(restored)).toEqual(revisionContent(revision));
  expect(withPendingTextAccepted(JSON.stringify(present))).toMatchObject(scene(...taken));
});
