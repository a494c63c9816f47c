import { useEffect, useState } from 'react';
import { useSavingRegister } from './SavingStatusProvider';

/**
 * Returns a function that makes leaving the page wait for a promise. A failed promise does not keep the page open,
 * because the caller has reported the failure and nothing is left to save.
 */
export function usePendingWork(statusKey: string) {
  const { reportStatus, registerSaveHandler } = useSavingRegister();
  const [pending] = useState(() => new Set<Promise<unknown>>());
  useEffect(
    () => registerSaveHandler(statusKey, () => Promise.all(pending)),
    [registerSaveHandler, statusKey, pending],
  );
  return <Result>(work: Promise<Result>): Promise<Result> => {
    pending.add(work);
    reportStatus(statusKey, 'saving');
    const settle = () => {
      pending.delete(work);
      if (pending.size === 0) reportStatus(statusKey, 'saved');
    };
    work.then(settle, settle);
    return work;
  };
}
