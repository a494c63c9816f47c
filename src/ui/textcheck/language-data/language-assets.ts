import { useQuery } from '@tanstack/react-query';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import type { LanguageAssetInstallStatus, LanguageAssetLanguage } from '#shared/records/textcheck';
import { bridge } from '../../kit/bridge';
import { queryClient } from '../../kit/frame/PageProviders';
import { Store, useStore } from '../../kit/store';

const installingPhases = ['downloading', 'verifying', 'extracting', 'validating'];

function describe(status: LanguageAssetInstallStatus) {
  const isInstalling = installingPhases.includes(status.phase);
  const isRemoving = status.phase === 'removing';
  return { status, isInstalling, isRemoving, isBusy: isInstalling || isRemoving };
}

/** The present state of installing and removing language data. */
const assets = new Store(describe(idleInstallStatus));
let isListening = false;

/** Reads again what is installed, and whether the open novel can use it. */
export function refreshLanguageData() {
  for (const queryKey of [['languageAssetInfo'], ['ngramStatus']])
    void queryClient.invalidateQueries({ queryKey });
}

function take(status: LanguageAssetInstallStatus) {
  const { isBusy } = assets.read();
  assets.set(describe(status));
  // Progress reports in between do not change what is installed.
  if (!isBusy || !assets.read().isBusy) refreshLanguageData();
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
    // The next event brings the state, too.
    () => {},
  );
  // The files may have changed while the writer was in another program.
  window.addEventListener('focus', refreshLanguageData);
}

function subscribe(listener: () => void) {
  if (!isListening) listen();
  return assets.subscribe(listener);
}

/** Whether all pages already show that the last installation has failed. */
export const isFailureShown = () => assets.read().status.phase === 'error';

export const useLanguageAssets = () => useStore({ subscribe, read: assets.read });

/** The data of a language: what is installed and, unless `isLocal`, the size of a download. */
export const useLanguageAssetInfo = (
  language: LanguageAssetLanguage,
  { isLocal = false, enabled = true } = {},
) =>
  useQuery({
    queryKey: ['languageAssetInfo', language, isLocal],
    queryFn: async () => (await bridge.textCheck.getLanguageAssetInfo({ language, isLocal })).data,
    enabled,
  });
