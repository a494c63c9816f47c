import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { bridge } from '../bridge';
import { replayAllKeys } from '../keys/key-queue';
import { createRequiredContext } from '../required-context';
import { useWindowListeners } from '../window-events';
import { SavingRegister } from './saving-register';

export const [SavingContext, useSavingRegister] = createRequiredContext<SavingRegister>(
  'useSavingRegister must be used within a SavingStatusProvider',
);

export function SavingStatusProvider({ children }: { children: ReactNode }) {
  const [register] = useState(() => new SavingRegister());
  useEffect(() => offerToTests(register), [register]);
  useEffect(
    () =>
      bridge.unsentRequests.onWanted(async ({ id }) => {
        bridge.unsentRequests.answer({ id, isSaved: await register.saveForModel() });
      }),
    [register],
  );
  useWindowListeners({
    // The page is closing. Requests that are sent now still reach the program.
    beforeunload() {
      replayAllKeys();
      register.saveNow();
    },
  });
  return <SavingContext.Provider value={register}>{children}</SavingContext.Provider>;
}

/** The saving register and the status of the whole page. Renders again whenever that status changes. */
export function useSavingStatus() {
  const register = useSavingRegister();
  useSyncExternalStore(register.subscribe, () => register.globalStatus);
  return register;
}

/** Gives tests a global function that waits for all saves of the page. */
function offerToTests({ ensureSaved }: SavingRegister) {
  if (!bridge.e2e) return;
  const page = globalThis as { tamberlynTest?: { ensureSaved?: SavingRegister['ensureSaved'] } };
  page.tamberlynTest = { ...page.tamberlynTest, ensureSaved };
  return () => void delete page.tamberlynTest?.ensureSaved;
}
