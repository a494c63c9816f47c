/*
 * Checks where `keepHiddenSections` puts sections that are hidden from the model when a new text
 * replaces the old one. Each case gives the old text, the replacement and the expected result,
 * built from a few small node helpers.
 */
import { expect, test } from 'vitest';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { keepHiddenSections } from './hidden-sections';

/**
 * Without an id the node has no `attrs` at all, so it can be matched only by its text.
 */
const words = (text: string, id?: string): DocumentNode => ({
  type: 'paragraph',
  ...(id && { attrs: { id } }),
  content: [{ type: 'text', text }],
});
const section = (hideFromAi: boolean, ...content: DocumentNode[]): DocumentNode => ({
  type: 'collapsible',
  attrs: { hideFromAi },
  content,
});
const doc = (...content: DocumentNode[]): EditorDocument => ({ type: 'doc', content });
const [a, b, c, other] = [words('a'), words('b'), words('c'), words('other')];
const [secret, second] = [section(true, words('secret')), section(true, words('second'))];

// In the second case, "a" is found at index 1 of the replacement, so the secret goes in at index
// 2, before "c". The nodes are shared between cases, so the tested function must not change them.
test.each([
  ['nothing is hidden', doc(a, b), doc(other), doc(other)],
  ['stays behind its paragraph', doc(a, secret, b), doc(other, a, c), doc(other, a, secret, c)],
  ['stays at the start', doc(secret, a), doc(other, a), doc(secret, other, a)],
  [
    'moves before the next paragraph when its own is gone',
    doc(a, secret, b),
    doc(other, b),
    doc(other, secret, b),
  ],
  [
    'moves to the end when all paragraphs are gone',
    doc(a, secret, b, second),
    doc(other),
    doc(other, secret, second),
  ],
  [
    'finds a changed paragraph by its id',
    doc(words('a', '1'), secret, b),
    doc(words('A', '1'), c),
    doc(words('A', '1'), secret, c),
  ],
  [
    'stays inside a section',
    doc(section(false, a, secret)),
    doc(section(false, a)),
    doc(section(false, a, secret)),
  ],
  ['moves out of a deleted section', doc(section(false, a, secret), b), doc(b), doc(secret, b)],
  ['stays when the text is cleared', doc(a, secret), null, doc(secret)],
])('a hidden section: %s', (_, before, after, expected) => {
  expect(keepHiddenSections(before, after)).toEqual(expected);
});
