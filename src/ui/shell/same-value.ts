import { useRef } from 'react';

/** The value from before as long as it says the same, for what looks at every new object. */
export function useSameValue<Value>(value: Value): Value {
  const kept = useRef(value);
  if (kept.current !== value && JSON.stringify(kept.current) !== JSON.stringify(value)) kept.current = value;
  return kept.current;
}
