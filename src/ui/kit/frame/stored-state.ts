/*
 * Keeps React state in the browser's storage as JSON. The stored text is read once, on mount;
 * after that the state leads, and an effect writes it back after each change. Another window's
 * change is therefore not seen until the next mount.
 */
import { useEffect, useState } from 'react';

/** Component state that is kept when this window reloads. */
export const useSessionStorageState = <Value>(key: string, initial: Value) =>
  useStoredState('sessionStorage', key, initial);

/** Component state that is kept for all windows and the next start. */
export const useLocalStorageState = <Value>(key: string, initial: Value) =>
  useStoredState('localStorage', key, initial);

type StorageName = 'sessionStorage' | 'localStorage';

function useStoredState<Value>(storage: StorageName, key: string, initial: Value) {
  const [value, setValue] = useState(() => readStored(storage, key, initial));
  useEffect(() => writeStored(storage, key, value), [storage, key, value]);
  return [value, setValue] as const;
}

export function writeStored(storage: StorageName, key: string, value: unknown) {
  // Storage can throw, for example when it is full. The state then still works, but is not kept.
  try {
    window[storage].setItem(key, JSON.stringify(value));
  } catch (error) {
    console.warn(`Failed to write "${key}" to ${storage}.`, error);
  }
}

export function readStored<Value>(storage: StorageName, key: string, initial: Value): Value {
  try {
    const text = window[storage].getItem(key);
    // A missing key gives null and so the initial value. A stored `false` survives, since its text
    // "false" is not empty.
    return text ? JSON.parse(text) : initial;
  } catch (error) {
    console.warn(`Failed to read "${key}" from ${storage}.`, error);
    return initial;
  }
}
