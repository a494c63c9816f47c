export const LLM_ERROR_KINDS = [
  'provider_unreachable',
  'model_missing',
  'model_load_failed',
  'timeout',
  'unknown',
] as const;
export type LlmErrorKind = (typeof LLM_ERROR_KINDS)[number];

const ORIGIN = ['providerConnectionId', 'providerKey', 'providerLabel', 'modelId', 'endpoint'] as const;

/** Which connection, provider, model and address a failed model call concerns. */
export type LlmErrorOrigin = { [Field in (typeof ORIGIN)[number]]?: string };

/** The error that every failed model call becomes, with a message for the writer. */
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

/** What a request is about was deleted. */
export class GoneError extends Error {
  readonly code = 'gone';
}

export const isGone = (error: unknown) => (error as Partial<GoneError> | null)?.code === 'gone';

/** An error as plain data, so that it can cross from the program to a page. */
export type ErrorRecord = {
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

/** The error that an error record stood for; whatever else arrives becomes an error with its text. */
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

/** Anything can be thrown; this is it as an error. */
export function toError(thrown: unknown): Error {
  if (thrown instanceof Error) return thrown;
  if (typeof thrown === 'string') return new Error(thrown);
  try {
    return new Error(JSON.stringify(thrown) ?? String(thrown));
  } catch {
    return new Error(String(thrown));
  }
}
