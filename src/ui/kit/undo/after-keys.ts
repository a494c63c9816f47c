import { useCallback } from 'react';
import { flushSync } from 'react-dom';
import { untilArrived } from '../keys-on-the-way';
import { useSavingRegister } from '../SavingStatusProvider';

/**
 * For what takes a field from the page, though nobody leaves that: keys which wait for a step of the history are written
 * there first. Those that the writer presses from here on are for what comes in its place.
 */
export function useAfterKeys() {
  const register = useSavingRegister();
  return useCallback(
    (act: () => void) => {
      const { heldKeys } = register;
      if (!heldKeys?.areWaiting) return act();
      heldKeys.actAfter(() => {
        flushSync(act);
        return untilArrived();
      });
    },
    [register],
  );
}
