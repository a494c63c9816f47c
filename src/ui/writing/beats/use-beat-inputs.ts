import { useEffect, useRef, useState } from 'react';
import { isSameValue } from '../../kit/records/same-value';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import type { PromptInputValues } from '../../prompts/choices/input-values';

const SAVE_DELAY_MS = 1000;
const nothing: PromptInputValues = {};

/**
 * The values that the writer enters for the prompt. They are saved after a pause, so that typing in a field does not
 * change the scene with every key.
 */
export function useBeatInputs(
  beat: string,
  kept: PromptInputValues | null,
  keep: (values: PromptInputValues) => void,
) {
  const stored = kept ?? nothing;
  const [values, setValues] = useState(stored);
  const waiting = useRef<{ timer: ReturnType<typeof setTimeout>; values: PromptInputValues }>(undefined);
  const latest = useRef(keep);
  latest.current = keep;

  // The stored values have changed, by an undo or in another view of the beat.
  useEffect(() => {
    if (!waiting.current) setValues((present) => (isSameValue(present, stored) ? present : stored));
  }, [stored]);

  const forget = () => {
    clearTimeout(waiting.current?.timer);
    waiting.current = undefined;
  };
  const keepNow = () => {
    const entered = waiting.current?.values;
    forget();
    if (entered) latest.current(entered);
  };
  const leave = useRef(keepNow);
  leave.current = keepNow;
  const { registerSaveHandler } = useSavingRegister();
  useEffect(() => {
    const save = () => leave.current();
    const unregister = registerSaveHandler(`${beat}:inputs`, save, () => waiting.current !== undefined);
    return () => {
      save();
      unregister();
    };
  }, [registerSaveHandler, beat]);
  return {
    values,
    change(inputId: string, value: unknown) {
      const entered = { ...(waiting.current?.values ?? values), [inputId]: value };
      setValues(entered);
      forget();
      waiting.current = { values: entered, timer: setTimeout(keepNow, SAVE_DELAY_MS) };
    },
    keepNow,
    forget,
  };
}
