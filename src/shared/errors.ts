export const LLM_ERROR_KINDS = [
  'provider_unreachable',
  'model_missing',
  'model_load_failed',
  'timeout',
  'unknown',
] as const;
export type LlmErrorKind = (typeof LLM_ERROR_KINDS)[number];

const ORIGIN = ['providerConnectionId', 'providerKey', 'providerLabel', 'modelId', 'endpoint'] as const;

/** The connection, provider, model and address of a failed request. */
export type LlmErrorOrigin = { [Field in (typeof ORIGIN)[number]]?: string };

/** The error of every failed model request, with a message for the writer. */
export class LlmUserFacingError extends Error implements LlmErrorOrigin {
  override name = 'LlmUserFacingError';
  declare providerConnectionId?: string;
  declare providerKey?: string;
  declare providerLabel?: string;
  declare modelId?: string;
  declare endpoint?: string;

  constructor(
    message: string,
    readonly kind: LlmErrorKind,
    origin: LlmErrorOrigin = {},
  ) {
    super(message);
    Object.assign(this, textsOf(origin, ORIGIN));
  }
}

/** Thrown when a request refers to a record that was deleted. */
export class GoneError extends Error {
  readonly code = 'gone';
}

export const isGone = (error: unknown) => (error as Partial<GoneError> | null)?.code === 'gone';

/** An error as plain data, which can be sent to a page. */
type ErrorRecord = {
  name: string;
  message: string;
  stack?: string;
  code?: string;
  kind?: LlmErrorKind;
} & LlmErrorOrigin;

export function serializeIpcError(thrown: unknown): ErrorRecord {
  if (!(thrown instanceof Error)) return { name: 'Error', message: String(thrown) };
  const { kind } = thrown as { kind?: unknown };
  return {
    name: thrown.name,
    message: thrown.message,
    ...textsOf(thrown, ['stack', 'code', ...ORIGIN]),
    ...(isKind(kind) && { kind }),
  };
}

/** Converts received data back to an error. */
export function toRendererError(value: unknown): Error {
  if (value instanceof Error) return value;
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return new Error(String(value));
  const { message, kind } = value as Partial<ErrorRecord>;
  const error = isKind(kind)
    ? new LlmUserFacingError(String(message), kind, value)
    : new Error(String(message));
  return Object.assign(error, textsOf(value, ['name', 'stack', 'code']));
}

function isKind(value: unknown): value is LlmErrorKind {
  return (LLM_ERROR_KINDS as readonly unknown[]).includes(value);
}

function textsOf<Field extends string>(source: object, fields: readonly Field[]): { [F in Field]?: string } {
  const record = source as Record<string, unknown>;
  return Object.fromEntries(
    fields.flatMap((field) => (typeof record[field] === 'string' ? [[field, record[field]]] : [])),
  ) as { [F in Field]?: string };
}

/** Converts any thrown value to an error. */
export function toError(thrown: unknown): Error {
  if (thrown instanceof Error) return thrown;
  if (typeof thrown === 'string') return new Error(thrown);
  try {
    return new Error(JSON.stringify(thrown) ?? String(thrown));
  } catch {
    return new Error(String(thrown));
  }
}
