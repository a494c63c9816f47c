/*
 * Checks the parameter schemas that models are offered, using the full registry of chat tools. The
 * first test walks each schema down to its leaves and compares a few with their expected form. The
 * second follows a call in which a model filled unused parameters with null.
 */
import { expect, test } from 'vitest';
import { openChatTools } from '../../../../test/support/chat-tools';
import { withoutForcedNulls } from '../../llm/services/openai/strict-tools';

type Schema = Record<string, unknown>;

const text = { type: 'string' };
const texts = { type: 'array', items: text };

test('the schemas of all tools use only the keywords that every model service supports', () => {
  const { registry } = openChatTools();
  const schemas = registry.listToolSchemas().map((schema) => schema.function);
  expect(schemas).toHaveLength(registry.list().length);
  const known = new Set(['type', 'properties', 'required', 'items', 'enum', 'anyOf', 'minItems', 'maxItems']);
  // Calls itself for nested schemas. Unless a schema is a choice by anyOf, its type must be a
  // single string, so a list such as ['string', 'null'] fails.
  const check = (schema: Schema) => {
    for (const key of Object.keys(schema)) expect(known).toContain(key);
    if (!schema.anyOf) expect(schema.type).toBeTypeOf('string');
    // The empty defaults let flat() treat one items schema, a list of choices and an absent
    // keyword alike.
    const { properties = {}, items = [], anyOf = [] } = schema as Record<string, Schema | Schema[]>;
    for (const inner of [...Object.values(properties), items, anyOf].flat()) check(inner as Schema);
  };
  for (const { parameters } of schemas) {
    // The empty properties object matches any set of properties; it only demands that the key
    // holds an object.
    expect(parameters).toMatchObject({ type: 'object', properties: {} });
    check(parameters!);
  }
  const offered = Object.fromEntries(schemas.map(({ name, parameters }) => [name, parameters]));
  // Compared in full, so a limit, default or description that slipped into the schema would fail
  // here.
  expect(offered.move_scene).toEqual({
    type: 'object',
    properties: { sceneId: text, toChapterId: text, toIndex: { type: 'number' } },
    required: ['sceneId', 'toChapterId'],
  });
  expect(offered.apply_outline_blueprint!.properties).toMatchObject({ acts: { items: { type: 'object' } } });
  expect(offered.set_lore_entry_details).toMatchObject({
    properties: { details: { items: { properties: { fieldId: text, entryIds: texts } } } },
    required: ['entryId', 'details'],
  });
});

test('a model that must pass null for unused parameters can still remove a point of view', () => {
  const { toolSchema } = openChatTools().registry.get('update_scene')!;
  const parameters = { id: 'a', subtitle: null, contentText: null, pov: null };
  // The null for pov is a real value that clears it, so it stays, while the nulls that only fill
  // unused parameters are dropped.
  expect(withoutForcedNulls(parameters, toolSchema.function.parameters)).toEqual({ id: 'a', pov: null });
});
