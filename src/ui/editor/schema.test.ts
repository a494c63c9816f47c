/*
 * Guards the agreement between the schema that the editor's extensions build and the shared one
 * that documents are checked against. Both are reduced to plain data and compared for each kind of
 * editor. The other tests pass broken and valid documents to `requireEditorDocument` and look at
 * the error or the result.
 */
import { getSchema } from '@tiptap/core';
import type { Schema } from '@tiptap/pm/model';
import { expect, test } from 'vitest';
import { type EditorKind, editorSchemas, requireEditorDocument } from '#shared/documents/editor-schema';
import { paragraph } from '../../../test/support/small-novel';
import { buildEditorExtensions } from './extensions';

/** The parts of a schema that decide whether a document can be opened. */
function rulesOf({ nodes, marks }: Schema) {
  // Only names and defaults of attributes are kept, because functions for parsing and rendering
  // would differ without changing what a document may contain.
  const attributes = (attrs: Record<string, { default?: unknown }> = {}) =>
    Object.fromEntries(Object.entries(attrs).map(([name, attribute]) => [name, attribute.default]));
  return {
    nodes: Object.values(nodes).map(({ name, spec }) => {
      // A rule left out equals its default written in full. `marks` gets no default, because in
      // ProseMirror leaving it out is not the same as allowing none.
      const { content = '', group = '', inline = false, marks } = spec;
      return { name, content, group, inline, marks, attrs: attributes(spec.attrs) };
    }),
    marks: Object.values(marks).map(({ name, spec }) => ({
      name,
      excludes: spec.excludes,
      attrs: attributes(spec.attrs),
    })),
  };
}

test.each([
  ['scene', true],
  ['plain', false],
] satisfies [EditorKind, boolean][])(
  'the schema of the %s editor equals that of the program',
  (kind, enableSceneBeats) => {
    // The order of nodes and marks is compared too, since both are lists.
    const editor = getSchema(buildEditorExtensions({ enableSceneBeats }));
    expect(rulesOf(editorSchemas[kind])).toEqual(rulesOf(editor));
  },
);

const text = { type: 'text', text: 'Ann' };
/**
 * Takes content of any type, so that the cases below can build documents that break the schema.
 */
const doc = (...content: unknown[]) => ({ type: 'doc', content });
const section = { type: 'collapsible', content: paragraph('Later').content };
const beat = { type: 'beat', content: paragraph('Go').content };

test.each([
  ['no document', 'Ann came home.', /type "doc"/],
  ['no block', doc(), /Invalid content for node doc/],
  ['words outside a paragraph', doc(text), /Invalid content for node doc/],
  ['an unknown block', doc({ type: 'table' }), /Unknown node type: table/],
  ['an unknown mark', doc({ type: 'paragraph', content: [{ ...text, marks: [{ type: 'link' }] }] }), /link/],
  ['an empty word', doc({ type: 'paragraph', content: [{ type: 'text', text: '' }] }), /Empty text/],
  ['a title that is none', doc({ ...section, attrs: { title: {} } }), /title/],
  [
    'a section in a beat',
    doc({ ...beat, content: [section] }),
    /node beat: <collapsible\(paragraph\("…"\)\)>$/,
  ],
  ['children that are none', doc({ type: 'paragraph', content: 'Ann' }), /cannot open/],
])('%s is not stored', (_, value, reason) => {
  // The pattern is tested against the error's message. For the section in a beat it is anchored at
  // the end, so the message must show an ellipsis in place of the word "Later".
  expect(() => requireEditorDocument(value, 'scene')).toThrow(reason);
});

test('a beat is allowed only in a manuscript', () => {
  // An accepted document comes back equal to the one passed in.
  expect(requireEditorDocument(doc(beat), 'scene')).toEqual(doc(beat));
  expect(() => requireEditorDocument(doc(beat), 'plain')).toThrow(/beat/);
});
