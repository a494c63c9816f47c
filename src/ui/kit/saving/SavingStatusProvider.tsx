import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { bridge } from '../bridge';
import { pressKeysNow } from '../keys/key-queue';
import { arePreferencesUnsaved, preferencesSaved } from '../records/novel-preferences';
import { SavingRegister } from './saving-register';

const SavingContext = createContext<SavingRegister | null>(null);

export function SavingStatusProvider({ children }: { children: ReactNode }) {
  const [register] = useState(() => new SavingRegister());
  useEffect(() => offerToTests(register), [register]);
  useEffect(
    () => register.registerSaveHandler('novel-preferences', preferencesSaved, arePreferencesUnsaved),
    [register],
  );
  useEffect(() => {
    // What a page sends on its way out still arrives.
    const saveRest = () => {
      pressKeysNow();
      register.ensureSaved().catch(() => undefined);
    };
    window.addEventListener('beforeunload', saveRest);
    return () => window.removeEventListener('beforeunload', saveRest);
  }, [register]);
  return <SavingContext.Provider value={register}>{children}</SavingContext.Provider>;
}

/** The register itself: it stays the same, so that its users do not render again with every save. */
export function useSavingRegister(): SavingRegister {
  const register = useContext(SavingContext);
  if (!register) throw new Error('useSavingStatus must be used within a SavingStatusProvider');
  return register;
}

/** As `useSavingRegister`, and renders again whenever the status of the whole page changes. */
export function useSavingStatus() {
  const register = useSavingRegister();
  const globalStatus = useSyncExternalStore(register.subscribe, () => register.globalStatus);
  const { reportStatus, registerSaveHandler, ensureSaved, resetStatuses } = register;
  return { globalStatus, reportStatus, registerSaveHandler, ensureSaved, resetStatuses };
}

interface TestHooks {
  ensureSaved?: SavingRegister['ensureSaved'];
}

/** Test runs wait for the page's saves through a global of the page. */
function offerToTests({ ensureSaved }: SavingRegister) {
  if (!bridge.e2e) return;
  const page = globalThis as { tamberlynTest?: TestHooks };
  const previous = page.tamberlynTest;
  const installed = { ...previous, ensureSaved };
  page.tamberlynTest = installed;
  return () => {
    if (page.tamberlynTest !== installed) return;
    if (previous) page.tamberlynTest = previous;
    else delete page.tamberlynTest;
  };
}
