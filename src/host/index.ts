/** Windows, the browser that draws them, and everything else that depends on the operating system. */

export { unlockProfile } from './browser-profile';
export { type StartedBrowser, startBrowser } from './browser-start';
export { lockDataFolder } from './data-folder-lock';
export { Desktop } from './desktop';
export { applicationDataFolder, applicationLogsFolder, programFolder, programVersion } from './directories';
export { findBrowser, howToInstallBrowser } from './find-browser';
export type { Layer, Point } from './layer';
export { showNotice } from './notice';
export { openInBrowser } from './open-in-browser';
export { currentRequest, type Page, type PageHandler } from './page-connection';
export { compareVersions, parseReleaseInfo, type ReleaseInfo } from './releases';
export type { PathAsker } from './save-dialog';
export { Secrets } from './secrets';
export { takeFromArchive } from './unpack';
export { Updater, type UpdaterEvent } from './updater';
export type { DesktopWindow, WindowOptions } from './window';
