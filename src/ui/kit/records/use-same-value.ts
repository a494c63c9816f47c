import { useRef } from 'react';
import { isSameValue } from '#shared/same-value';

/** Returns the previous object as long as the content is equal, so that effects and memos do not run again. */
export function useSameValue<Value>(value: Value): Value {
  const kept = useRef(value);
  if (!isSameValue(kept.current, value)) kept.current = value;
  return kept.current;
}
