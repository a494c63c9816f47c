import type { ToolSchema } from '../../generation';

/** The part of a JSON schema that is used here. */
interface Schema {
  type?: string | string[];
  properties?: Record<string, Schema>;
  required?: string[];
  additionalProperties?: unknown;
  items?: Schema;
  anyOf?: Schema[];
  [keyword: string]: unknown;
}

/** Keywords that strict mode does not support. */
const UNSUPPORTED = ['oneOf', 'allOf', 'not', 'if', 'patternProperties', 'prefixItems', '$ref'];

/**
 * Describes a tool to the service. In strict mode the model follows the schema exactly, but must give every parameter,
 * so unused ones are null. Open objects do not allow strict mode, nor do optional parameters for which null is a value:
 * a model that renames something would also remove its colour.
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
  if (UNSUPPORTED.some((keyword) => keyword in schema)) return false;
  if (schema.anyOf) return schema.anyOf.every(isClosed);
  if (schema.type === 'array') return schema.items !== undefined && isClosed(schema.items);
  if (schema.type !== 'object') return Boolean(schema.type ?? schema.enum ?? schema.const);
  const { properties, additionalProperties, required = [] } = schema;
  if (!properties || additionalProperties) return false;
  return Object.entries(properties).every(
    ([name, property]) => isClosed(property) && (required.includes(name) || !allowsNull(property)),
  );
}

function requireAll({ $schema, default: _, ...schema }: Schema): Schema {
  if (schema.anyOf) return { ...schema, anyOf: schema.anyOf.map(requireAll) };
  if (schema.items) return { ...schema, items: requireAll(schema.items) };
  if (!schema.properties) return schema;
  const properties = Object.entries(schema.properties).map(([name, property]) => {
    const strict = requireAll(property);
    const isRequired = schema.required?.includes(name);
    return [name, isRequired ? strict : { anyOf: [strict, { type: 'null' }] }] as const;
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
 * Removes the nulls that strict mode forced the model to give. Parts without a schema stay as they are, since they may
 * be nested without limit.
 */
export function withoutForcedNulls(value: unknown, schema?: Schema): unknown {
  if (!schema) return value;
  if (Array.isArray(value)) {
    const { items } = variantsOf(schema).find((variant) => variant.items) ?? {};
    return value.map((item) => withoutForcedNulls(item, items));
  }
  if (typeof value !== 'object' || value === null) return value;
  const objects = variantsOf(schema).filter(({ properties }) => properties);
  const entries = Object.entries(value).flatMap(([name, part]) => {
    const owner = objects.find(({ properties }) => properties?.[name]);
    const property = owner?.properties?.[name];
    const isForced = part === null && property && !owner.required?.includes(name) && !allowsNull(property);
    return isForced ? [] : [[name, withoutForcedNulls(part, property)]];
  });
  return Object.fromEntries(entries);
}

const variantsOf = (schema: Schema): Schema[] => schema.anyOf?.flatMap(variantsOf) ?? [schema];
