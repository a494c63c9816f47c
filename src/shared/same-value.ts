/**
 * Compares records, lists and texts by their content, since reading them again creates new objects. Two versions of a
 * long text share most of their blocks. These are the same objects and need no comparison.
 */
export function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, index) => isSameValue(item, other[index]));
  if (!isObject(one) || !isObject(other) || Array.isArray(one) || Array.isArray(other)) return false;
  return Object.keys({ ...one, ...other }).every((name) => isSameValue(one[name], other[name]));
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
