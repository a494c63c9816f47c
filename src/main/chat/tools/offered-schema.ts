import { z } from 'zod';
import { isJsonObject } from '#shared/json-object';
import type { ToolSchema } from '../../llm/generation';

export type JsonSchema = { [key: string]: unknown };

/** Shows models a simpler schema than the one that their calls are checked against. */
export function offeredAs<Schema extends z.ZodType>(schema: Schema, offered: JsonSchema): Schema {
  return schema.meta({ offered });
}

/**
 * Offers null beside a value. Other parameters are not offered it, since some services make the model pass null for
 * each one that it does not use.
 */
export const orNull = (schema: JsonSchema): JsonSchema => ({ anyOf: [schema, { type: 'null' }] });

/**
 * The names, types and choices of a tool's parameters. Limits and defaults are left out to save tokens: the schemas of
 * all tools are sent with every message. A call that breaks a limit gets the whole schema back.
 */
export function offeredParameters(schema: z.ZodType): JsonSchema {
  return simplify(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }));
}

/** The whole schema, for the error message of an invalid call. */
export function describeParameters(schema: z.ZodType): string {
  const accepted = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  return JSON.stringify(accepted, (key, value) => (['$schema', 'offered'].includes(key) ? undefined : value));
}

function simplify(schema: JsonSchema): JsonSchema {
  if (schema.offered) return schema.offered as JsonSchema;
  const choices = (schema.anyOf as JsonSchema[] | undefined)?.filter(({ type }) => type !== 'null');
  if (choices) return choices.length === 1 ? simplify(choices[0]!) : { anyOf: choices.map(simplify) };
  const offered: JsonSchema = {};
  const type = [schema.type].flat().find((name) => name !== 'null');
  if (type) offered.type = type === 'integer' ? 'number' : type;
  for (const key of ['description', 'enum', 'required']) if (schema[key]) offered[key] = schema[key];
  if (schema.items) offered.items = simplify(schema.items as JsonSchema);
  if (schema.properties) {
    const properties = Object.entries(schema.properties).map(([name, property]) => [
      name,
      simplify(property),
    ]);
    offered.properties = Object.fromEntries(properties);
  }
  return offered;
}

/** Shortens a tool's schema to save tokens: its name in words becomes its description, and its parameters have none. */
export function normalizeToolSchema(schema: ToolSchema): ToolSchema {
  const { name, parameters } = schema.function;
  const description = compressFunctionDescription(name);
  return {
    ...schema,
    function: { name, description, parameters: parameters && stripParameterDescriptions(parameters) },
  };
}

const MAX_WORDS = 8;

function compressFunctionDescription(name: string): string {
  const description = name
    .split('_')
    .map((word) => word.trim())
    .filter((word) => word !== '')
    .slice(0, MAX_WORDS)
    .join(' ');
  return description ? description[0]!.toUpperCase() + description.slice(1) : name;
}

function stripParameterDescriptions(schema: JsonSchema): JsonSchema {
  return strip(schema) as JsonSchema;
}

function strip(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(strip);
  if (!isJsonObject(value)) return value;
  const entries = Object.entries(value).filter(
    ([key, inner]) => key !== 'description' && !(key === 'required' && Array.isArray(inner) && !inner.length),
  );
  return Object.fromEntries(
    entries.map(([key, inner]) => [
      key,
      key === 'properties' && isJsonObject(inner) ? stripEach(inner) : strip(inner),
    ]),
  );
}

/** The keys of `properties` are parameter names, so a parameter called `description` is kept. */
function stripEach(properties: JsonSchema): JsonSchema {
  return Object.fromEntries(Object.entries(properties).map(([name, property]) => [name, strip(property)]));
}
