import type { CrashReport } from '../crash-reports';
import type {
  AppInfo,
  BrowserKey,
  EditCommand,
  FloaterDialogueState,
  FloaterHitTarget,
  FloaterHover,
  FloaterOverlayState,
  FloaterSpawn,
  PathQuestion,
  UpdateStatus,
  WindowState,
} from '../records/windows';
import { area, ask, askFor, type Done, push, tell } from './define';

export const appInfo = area('app', { getInfo: ask<AppInfo>() });

/** Errors in a page. The program forwards them if an address for reports is configured. */
export const crashReports = area('crash-reports', { send: tell<CrashReport>() });

export const updates = area('updates', {
  getStatus: ask<UpdateStatus>(),
  download: ask<Done & { error?: string }>(),
  cancel: ask<Done>(),
  quitAndInstall: ask<Done>(),
  onStatus: push<UpdateStatus>('updates:status'),
});

export const windowControls = area('window', {
  minimize: ask<void>(),
  toggleMaximize: ask<WindowState>(),
  close: ask<void>(),
  confirmClose: ask<void>('confirm-close'),
  /** Keeps the window open after the page failed to save. */
  declineClose: ask<void>('decline-close'),
  getState: ask<WindowState>(),
  edit: askFor<EditCommand, void>(),
  press: askFor<BrowserKey, void>(),
  /** Opens a web page in the writer's own browser. */
  openInBrowser: askFor<string, void>(),
  onMaximizeChange: push<boolean>('window:maximize-changed'),
  onCloseRequest: push<void>('window:close-request'),
});

/** Questions for the path of a new file, on systems without a save dialog. */
export const saveDialog = area('save-dialog', {
  onQuestion: push<PathQuestion>('save-dialog:question'),
  answer: tell<{ id: string; path: string | null }>(),
});

export const floaterOverlay = area('floater-overlay', {
  getState: ask<FloaterOverlayState>(),
  getDialogueState: ask<FloaterDialogueState>(),
  getPinnedSources: ask<{ sourceIds: string[] }>(),
  updateState: askFor<Partial<FloaterOverlayState>, Done>(),
  updateDialogueState: askFor<Partial<FloaterDialogueState>, Done>(),
  requestDialogueLine: askFor<{ sourceId: string }, Done>(),
  setPinnedSource: askFor<Partial<FloaterSpawn> & { pinned: boolean }, Done & { pinned: boolean }>(),
  setMousePassthrough: askFor<{ ignore: boolean; lock: boolean }, Done>(),
  updateHitTargets: askFor<{ safeTop: number; floaters: FloaterHitTarget[] }, Done>(),
  syncPinnedSources: askFor<{ sourceIds: string[] }, Done>(),
  onState: push<FloaterOverlayState>('floater-overlay:state'),
  onSpawn: push<FloaterSpawn>('floater-overlay:spawn'),
  onHover: push<FloaterHover>('floater-overlay:hover'),
  onPinnedSources: push<{ sourceIds: string[] }>('floater-overlay:pinned-sources'),
  onDialogueState: push<FloaterDialogueState>('floater-overlay:dialogue-state'),
  onDialogueRequest: push<{ sourceId: string }>('floater-overlay:dialogue-request'),
});
