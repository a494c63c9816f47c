import type { ToolSchema } from '../../generation';

/** A JSON schema, as far as it matters here. */
interface Schema {
  type?: string | string[];
  properties?: Record<string, Schema>;
  required?: string[];
  additionalProperties?: unknown;
  items?: Schema;
  anyOf?: Schema[];
  [keyword: string]: unknown;
}

/** What the strict mode does not know. */
const UNKNOWN = ['oneOf', 'allOf', 'not', 'if', 'patternProperties', 'prefixItems', '$ref'];

/**
 * A tool as the service wants it. In its strict mode the model keeps to the parameters, but has to give every one of
 * them: what may be left out may be null there. Parameters with an open object allow no strict mode.
 */
export function describeTool({ function: tool }: ToolSchema) {
  const parameters: Schema = { type: 'object', properties: {}, ...tool.parameters };
  const strict = isClosed(parameters);
  return {
    type: 'function' as const,
    name: tool.name,
    description: tool.description ?? tool.name,
    parameters: strict ? requireAll(parameters) : parameters,
    strict,
  };
}

function isClosed(schema: Schema): boolean {
  if (UNKNOWN.some((keyword) => keyword in schema)) return false;
  if (schema.anyOf) return schema.anyOf.every(isClosed);
  if (schema.type === 'array') return schema.items !== undefined && isClosed(schema.items);
  if (schema.type !== 'object') return Boolean(schema.type ?? schema.enum ?? schema.const);
  return !schema.additionalProperties && Object.values(schema.properties ?? { open: {} }).every(isClosed);
}

function requireAll({ $schema, default: _, ...schema }: Schema): Schema {
  if (schema.anyOf) return { ...schema, anyOf: schema.anyOf.map(requireAll) };
  if (schema.items) return { ...schema, items: requireAll(schema.items) };
  if (!schema.properties) return schema;
  const properties = Object.entries(schema.properties).map(([name, property]) => {
    const strict = requireAll(property);
    const isOptional = !schema.required?.includes(name) && !allowsNull(property);
    return [name, isOptional ? { anyOf: [strict, { type: 'null' }] } : strict] as const;
  });
  return {
    ...schema,
    properties: Object.fromEntries(properties),
    required: properties.map(([name]) => name),
    additionalProperties: false,
  };
}

function allowsNull({ type, anyOf = [], enum: values }: Schema): boolean {
  const isListed = Array.isArray(values) && values.includes(null);
  return isListed || [type].flat().includes('null') || anyOf.some(allowsNull);
}

/**
 * Parameters as the tool knows them: a null that the model only had to give is left out. Where the schema says no more,
 * the model was free, and may have nested without end.
 */
export function withoutForcedNulls(value: unknown, schema?: Schema): unknown {
  if (!schema) return value;
  if (Array.isArray(value)) {
    const { items } = variantsOf(schema).find((variant) => variant.items) ?? {};
    return value.map((item) => withoutForcedNulls(item, items));
  }
  if (typeof value !== 'object' || value === null) return value;
  const objects = variantsOf(schema).filter(({ properties }) => properties);
  const given = Object.entries(value).flatMap(([name, part]) => {
    const owner = objects.find(({ properties }) => properties?.[name]);
    const property = owner?.properties?.[name];
    const isForced = part === null && property && !owner.required?.includes(name) && !allowsNull(property);
    return isForced ? [] : [[name, withoutForcedNulls(part, property)]];
  });
  return Object.fromEntries(given);
}

const variantsOf = (schema: Schema): Schema[] => schema.anyOf?.flatMap(variantsOf) ?? [schema];
