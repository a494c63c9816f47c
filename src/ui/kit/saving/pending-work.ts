import { useEffect, useState } from 'react';
import { useSavingRegister } from './SavingStatusProvider';

/**
 * Whoever leaves the page or closes the window waits for what is under way here. What failed has been told and left
 * nothing unsaved, so that it keeps nobody on the page.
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
