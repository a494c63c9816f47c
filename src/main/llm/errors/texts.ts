/** Yields a thrown value and everything inside it, once each, from the outside in. */
export function* walk(value: unknown, seen = new Set<object>()): Generator<unknown> {
  if (value === null || value === undefined) return;
  if (typeof value === 'object') {
    if (seen.has(value)) return;
    seen.add(value);
  }
  yield value;
  for (const part of partsOf(value)) yield* walk(part, seen);
}

function partsOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  if (value instanceof Error) {
    const { cause, errors } = value as { cause?: unknown; errors?: unknown };
    return [cause, ...(Array.isArray(errors) ? errors : [])];
  }
  return typeof value === 'object' && value !== null ? Object.values(value) : [];
}

/** The names, messages and codes of an error and its causes. */
export function collectErrorTexts(thrown: unknown): string[] {
  return [...walk(thrown)].flatMap((value) => {
    if (value instanceof Error) {
      const { name, message, code } = value as { name: string; message: string; code?: unknown };
      return typeof code === 'string' ? [name, message, code] : [name, message];
    }
    return typeof value === 'object' ? [] : [String(value)];
  });
}

/** The values of a property anywhere in a thrown value. */
export function collectErrorProperty(thrown: unknown, property: string): string[] {
  return [...walk(thrown)].flatMap((value) => {
    const text = typeof value === 'object' ? (value as Record<string, unknown>)[property] : undefined;
    return typeof text === 'string' && text.trim() ? [text] : [];
  });
}

const ESCAPE = String.fromCharCode(27);
const COLORS = new RegExp(`${ESCAPE}\\[[\\d;]*m`, 'g');

export const stripAnsiColors = (text: string) => text.replace(COLORS, '');

export const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
