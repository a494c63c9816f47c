import { createContext, useContext } from 'react';

/** Creates a context and the hook that reads it. Outside of its provider, the hook fails with the given message. */
export function createRequiredContext<Value>(message: string) {
  const Context = createContext<Value | null>(null);
  // biome-ignore lint/correctness/noComponentHookFactories: a context is created once, when its module loads
  const useValue = (): Value => {
    const value = useContext(Context);
    if (value === null) throw new Error(message);
    return value;
  };
  return [Context, useValue] as const;
}
