/** The desktop under the program: the only folder that knows what a window is made of. */

export { findBrowser, howToInstallBrowser } from './browser';
export { type StartedBrowser, startBrowser } from './browser-start';
export { Desktop, type DesktopOptions } from './desktop';
export { applicationDataFolder, applicationLogsFolder, programFolder, programVersion } from './directories';
export type { Layer, Point } from './layer';
export type { Answers, Page } from './line';
export { showNotice } from './notice';
export { showInBrowser } from './outside';
export { type Ownership, ownFolder } from './owner';
export { freeProfile } from './profile';
export { compareVersions, parseReleaseInfo, type ReleaseInfo } from './releases';
export type { PathAsker, SaveQuestion } from './save-dialog';
export { Secrets } from './secrets';
export { takeFromArchive } from './unpack';
export { Updater, type UpdaterEvent } from './updater';
export type { DesktopWindow, WindowOptions } from './window';
