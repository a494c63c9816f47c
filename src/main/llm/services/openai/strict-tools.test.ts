/*
 * Checks both directions of strict mode: `describeTool` rewrites a schema so that optional
 * parameters accept null, and `withoutForcedNulls` takes those nulls out of the model's answer.
 * The `scene` schema serves both, so the two halves are tested against the same rules.
 */
import { expect, test } from 'vitest';
import { describeTool, withoutForcedNulls } from './strict-tools';

const text = { type: 'string' };
const nullType = { type: 'null' };
const nullable = { anyOf: [text, nullType] };
const tool = (parameters?: Record<string, unknown>) =>
  describeTool({ type: 'function', function: { name: 'update', parameters } });

/**
 * Mixes the cases that matter: a required text, an optional one with a default, a required one
 * that may be null, and an optional list whose objects have an optional field.
 */
const scene = {
  type: 'object',
  properties: {
    id: text,
    title: { ...text, default: 'Untitled' },
    pov: nullable,
    beats: { type: 'array', items: { type: 'object', properties: { note: text }, required: [] } },
  },
  required: ['id', 'pov'],
};

test('optional parameters may be null, at every depth', () => {
  const beat = {
    type: 'object',
    properties: { note: nullable },
    required: ['note'],
    additionalProperties: false,
  };
  // The default of `title` is gone, and the description falls back to the tool's name.
  expect(tool(scene)).toEqual({
    type: 'function',
    name: 'update',
    description: 'update',
    strict: true,
    parameters: {
      type: 'object',
      properties: {
        id: text,
        title: nullable,
        pov: nullable,
        beats: { anyOf: [{ type: 'array', items: beat }, nullType] },
      },
      required: ['id', 'title', 'pov', 'beats'],
      additionalProperties: false,
    },
  });
  expect(tool()).toMatchObject({ strict: true, parameters: { properties: {}, required: [] } });
});

// In the last row `color` is optional and nullable, so a null could mean either "unused" or "clear
// it".
test.each([
  { type: 'object', properties: { fields: { type: 'object' } } },
  { type: 'object', properties: { fields: { type: 'object', properties: {}, additionalProperties: text } } },
  { type: 'object', properties: { content: {} } },
  { type: 'object', properties: { either: { oneOf: [text] } } },
  { type: 'object', properties: { patch: { type: 'object', properties: { color: nullable } } } },
])(
  'an open object, or an optional parameter that may be null, does not allow strict mode: %j',
  (parameters) => {
    expect(tool(parameters)).toMatchObject({ strict: false, parameters });
  },
);

test('a null for an optional parameter does not reach the tool', () => {
  // `title` and the first `note` are optional and not nullable, so their nulls go. `pov` allows
  // null, and `unknown` has no schema to judge it by.
  const parameters = {
    id: '1',
    title: null,
    pov: null,
    beats: [{ note: null }, { note: 'Run.' }],
    unknown: null,
  };
  expect(withoutForcedNulls(parameters, scene)).toEqual({
    id: '1',
    pov: null,
    beats: [{}, { note: 'Run.' }],
    unknown: null,
  });
});

test('deep nesting in an open object is passed on unchanged', () => {
  let content: object[] = [];
  for (let level = 0; level < 20_000; level += 1) content = [{ content }];
  const parameters = { id: '1', title: null, contentJson: { content } };
  const open = { type: 'object', properties: { ...scene.properties, contentJson: { type: 'object' } } };
  // Comparing by identity first gives `expect` a mere boolean, so it need not walk 20,000 levels.
  expect((withoutForcedNulls(parameters, open) as typeof parameters).contentJson.content === content).toBe(
    true,
  );
});
