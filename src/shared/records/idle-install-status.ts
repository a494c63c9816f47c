import type { LanguageAssetInstallStatus } from './textcheck';

/**
 * The status without an installation. It has a file of its own because the bridge, for which every window waits, must
 * not load the schemas.
 */
export const idleInstallStatus: LanguageAssetInstallStatus = {
  language: null,
  phase: 'idle',
  progress: null,
  currentFile: null,
  errorCode: null,
  error: null,
};
