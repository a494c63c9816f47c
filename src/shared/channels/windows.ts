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
import { area, type Done, message, push, request, requestWith } from './define';

export const appInfo = area('app', { getInfo: request<AppInfo>() });

/** Errors in a page. The program forwards them if an address for reports is configured. */
export const crashReports = area('crash-reports', { send: message<CrashReport>() });

export const updates = area('updates', {
  getStatus: request<UpdateStatus>(),
  download: request<Done & { error?: string }>(),
  cancel: request<Done>(),
  quitAndInstall: request<Done>(),
  onStatus: push<UpdateStatus>('updates:status'),
});

export const windowControls = area('window', {
  minimize: request<void>(),
  toggleMaximize: request<WindowState>(),
  close: request<void>(),
  confirmClose: request<void>('confirm-close'),
  /** Keeps the window open after the page failed to save. */
  declineClose: request<void>('decline-close'),
  getState: request<WindowState>(),
  /** `edit` and `press` repeat keys that the page had to hold back and only the browser can carry out. */
  edit: requestWith<EditCommand, void>(),
  press: requestWith<BrowserKey, void>(),
  /** Opens a web page in the writer's own browser. */
  openInBrowser: requestWith<string, void>(),
  onMaximizeChange: push<boolean>('window:maximize-changed'),
  onCloseRequest: push<void>('window:close-request'),
});

/** Questions for the path of a new file, on systems without a save dialog. */
export const saveDialog = area('save-dialog', {
  onQuestion: push<PathQuestion>('save-dialog:question'),
  answer: message<{ id: string; path: string | null }>(),
});

export const floaterOverlay = area('floater-overlay', {
  getState: request<FloaterOverlayState>(),
  getDialogueState: request<FloaterDialogueState>(),
  getPinnedSources: request<{ sourceIds: string[] }>(),
  updateState: requestWith<Partial<FloaterOverlayState>, Done>(),
  updateDialogueState: requestWith<Partial<FloaterDialogueState>, Done>(),
  requestDialogueLine: requestWith<{ sourceId: string }, Done>(),
  setPinnedSource: requestWith<Partial<FloaterSpawn> & { pinned: boolean }, Done & { pinned: boolean }>(),
  /** `ignore` leaves mouse events to the page below. `lock` gives all of them to the overlay during a drag. */
  setMousePassthrough: requestWith<{ ignore: boolean; lock: boolean }, Done>(),
  updateHitTargets: requestWith<{ safeTop: number; floaters: FloaterHitTarget[] }, Done>(),
  syncPinnedSources: requestWith<{ sourceIds: string[] }, Done>(),
  onState: push<FloaterOverlayState>('floater-overlay:state'),
  onSpawn: push<FloaterSpawn>('floater-overlay:spawn'),
  onHover: push<FloaterHover>('floater-overlay:hover'),
  onPinnedSources: push<{ sourceIds: string[] }>('floater-overlay:pinned-sources'),
  onDialogueState: push<FloaterDialogueState>('floater-overlay:dialogue-state'),
  onDialogueRequest: push<{ sourceId: string }>('floater-overlay:dialogue-request'),
});
