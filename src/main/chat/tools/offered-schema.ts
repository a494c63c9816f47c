import { z } from 'zod';
import type { ToolSchema } from '../../llm/generation';

export type JsonSchema = { [key: string]: unknown };

/** Lets a model see another schema than the one that its call is checked against. */
export function offeredAs<Schema extends z.ZodType>(schema: Schema, offered: JsonSchema): Schema {
  return schema.meta({ offered });
}

/**
 * The names, types and choices of a tool's parameters. Bounds, defaults and what may be null are told by the refusal
 * of a call that gets them wrong: the schemas of all tools go out with every message.
 */
export function offeredParameters(schema: z.ZodType): JsonSchema {
  return bare(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }));
}

/** Everything that the parameters may hold, for a call that got wrong what it had not been told. */
export function describeParameters(schema: z.ZodType): string {
  const accepted = z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  return JSON.stringify(accepted, (key, value) => (['$schema', 'offered'].includes(key) ? undefined : value));
}

function bare(schema: JsonSchema): JsonSchema {
  if (schema.offered) return schema.offered as JsonSchema;
  const choices = (schema.anyOf as JsonSchema[] | undefined)?.filter(({ type }) => type !== 'null');
  if (choices) return choices.length === 1 ? bare(choices[0]!) : { anyOf: choices.map(bare) };
  const offered: JsonSchema = {};
  const type = [schema.type].flat().find((name) => name !== 'null');
  if (type) offered.type = type === 'integer' ? 'number' : type;
  for (const key of ['description', 'enum', 'required']) if (schema[key]) offered[key] = schema[key];
  if (schema.items) offered.items = bare(schema.items as JsonSchema);
  if (schema.properties) {
    const properties = Object.entries(schema.properties).map(([name, property]) => [name, bare(property)]);
    offered.properties = Object.fromEntries(properties);
  }
  return offered;
}

/** What goes out of a tool's schema: its name, told in words, and its parameters without a sentence about them. */
export function normalizeToolSchema(schema: ToolSchema): ToolSchema {
  if (schema.type !== 'function' || !isRecord(schema.function)) return schema;
  const { name, description, parameters } = schema.function;
  const isNamed = typeof name === 'string' && name.trim() !== '';
  return {
    ...schema,
    function: {
      ...schema.function,
      description: isNamed ? compressFunctionDescription(name) : description,
      parameters: isRecord(parameters) ? stripParameterDescriptions(parameters) : parameters,
    },
  };
}

const MOST_WORDS = 8;

export function compressFunctionDescription(name: string): string {
  const words = name
    .split('_')
    .map((word) => word.trim())
    .filter((word) => word !== '')
    .slice(0, MOST_WORDS)
    .join(' ');
  return words ? words[0]!.toUpperCase() + words.slice(1) : name;
}

export function stripParameterDescriptions(schema: JsonSchema): JsonSchema {
  return strip(schema) as JsonSchema;
}

function strip(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(strip);
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(
    ([key, inner]) => key !== 'description' && !(key === 'required' && Array.isArray(inner) && !inner.length),
  );
  return Object.fromEntries(
    kept.map(([key, inner]) => [
      key,
      key === 'properties' && isRecord(inner) ? stripEach(inner) : strip(inner),
    ]),
  );
}

/** The keys of `properties` are names of parameters, and one of them may be called `description`. */
function stripEach(properties: JsonSchema): JsonSchema {
  return Object.fromEntries(Object.entries(properties).map(([name, property]) => [name, strip(property)]));
}

function isRecord(value: unknown): value is JsonSchema {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
