import { useRef } from 'react';

/** For records, lists and texts: an object that was read anew says what the old one did. */
export const isSameValue = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

/** The value from before as long as it says the same, for what looks at every new object. */
export function useSameValue<Value>(value: Value): Value {
  const kept = useRef(value);
  if (!isSameValue(kept.current, value)) kept.current = value;
  return kept.current;
}
