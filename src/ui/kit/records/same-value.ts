import { useRef } from 'react';

/**
 * For records, lists and texts: an object that was read anew says what the old one did. Two states of a long text share
 * nearly all of their blocks, and these are not read again.
 */
export function isSameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  if (Array.isArray(one) && one.length !== other.length) return false;
  return Object.keys({ ...one, ...other }).every((name) => isSameValue(one[name], other[name]));
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

/** The value from before as long as it says the same, for what looks at every new object. */
export function useSameValue<Value>(value: Value): Value {
  const kept = useRef(value);
  if (!isSameValue(kept.current, value)) kept.current = value;
  return kept.current;
}
