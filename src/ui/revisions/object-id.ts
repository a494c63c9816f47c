const ids = new WeakMap<object, number>();
let lastId = 0;

/** Returns a number that identifies an object, for use in query keys. */
export function objectId(object: object): number {
  const existingId = ids.get(object);
  if (existingId) return existingId;
  lastId += 1;
  ids.set(object, lastId);
  return lastId;
}
