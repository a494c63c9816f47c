import { useQuery } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import type { LanguageAssetInstallStatus, LanguageAssetLanguage } from '#shared/records/textcheck';
import { Signal } from '#shared/signal';
import { bridge } from '../../kit/bridge';
import { queryClient } from '../../kit/frame/PageProviders';

const installingPhases = ['downloading', 'verifying', 'extracting', 'validating'];

function describe(status: LanguageAssetInstallStatus) {
  const isInstalling = installingPhases.includes(status.phase);
  const isRemoving = status.phase === 'removing';
  return { status, isInstalling, isRemoving, isBusy: isInstalling || isRemoving };
}

/** The present state of installing and removing language data. */
let current = describe(idleInstallStatus);
const changed = new Signal();
let isListening = false;

/** Reads again what is installed, and whether the open novel can use it. */
export function refreshLanguageData() {
  for (const queryKey of [['languageAssetInfo'], ['ngramStatus']])
    void queryClient.invalidateQueries({ queryKey });
}

function take(status: LanguageAssetInstallStatus) {
  const { isBusy } = current;
  current = describe(status);
  changed.emit();
  if (!isBusy || !current.isBusy) refreshLanguageData();
}

function listen() {
  isListening = true;
  let hasNews = false;
  bridge.textCheck.onLanguageAssetInstallStatus((status) => {
    hasNews = true;
    take(status);
  });
  bridge.textCheck.getLanguageAssetInstallStatus().then(
    ({ data }) => hasNews || take(data),
    () => {},
  );
  // The files may have changed while the writer was in another program.
  window.addEventListener('focus', refreshLanguageData);
}

function subscribe(listener: () => void) {
  if (!isListening) listen();
  return changed.subscribe(listener);
}

/** Whether every page already shows the failure of an installation. */
export const isFailureShown = () => current.status.phase === 'error';

export const useLanguageAssets = () => useSyncExternalStore(subscribe, () => current);

/** The installed data of a language. */
export const useLanguageAssetInfo = (language: LanguageAssetLanguage, enabled = true) =>
  useQuery({
    queryKey: ['languageAssetInfo', language],
    queryFn: async () => (await bridge.textCheck.getLanguageAssetInfo({ language })).data,
    enabled,
  });
