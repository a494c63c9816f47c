/** Whether a patch changes any value of the stored row. Undefined fields are ignored. */
export function changesAnything(fields: object, stored: object): boolean {
  const now = stored as Record<string, unknown>;
  return Object.entries(fields).some(([field, value]) => value !== undefined && !same(value, now[field]));
}

/** Compares two values as they are stored. Both null and undefined stand for a missing one. */
export function same(one: unknown, other: unknown): boolean {
  return JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
}

/** The defined fields of a patch, or undefined if there are none. */
export function definedFields<Fields extends object>(fields: Fields): Fields | undefined {
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined);
  return entries.length > 0 ? (Object.fromEntries(entries) as Fields) : undefined;
}
