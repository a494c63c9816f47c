import type { LanguageAssetInstallStatus } from './textcheck';

/** Apart from the schemas: every window loads the bridge first, and would wait for them too. */
export const idleInstallStatus: LanguageAssetInstallStatus = {
  language: null,
  phase: 'idle',
  progress: null,
  currentFile: null,
  errorCode: null,
  error: null,
};
