import type { FloaterSettings } from './preferences';

export interface AppInfo {
  version: string;
  platform: string;
  arch: string;
}

export interface WindowState {
  isMaximized: boolean;
}

/** A question for the path of a new file, with a suggestion. */
export interface PathQuestion {
  id: string;
  path: string;
  /** True when the file exists and would be replaced. */
  isTaken: boolean;
}

// Detached chats

export interface ChatWindowState {
  detachedConversationIds: string[];
}

export interface ChatMergeRequest {
  conversationId: string;
  novelId: string | null;
}

// Updates

export type UpdatePhase =
  'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'not-available' | 'error';

interface UpdateProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export interface UpdateStatus {
  phase: UpdatePhase;
  currentVersion: string;
  latestVersion: string | null;
  notes: string | null;
  downloadUrl: string | null;
  error: string | null;
  progress: UpdateProgress | null;
}

// Floaters over the manuscript

export interface FloaterOverlayState {
  enabled: boolean;
  suspended: boolean;
  /** The height at the top of the window that floaters leave free, in pixels. */
  safeTop: number;
  novelId: string | null;
  floaterSettings: FloaterSettings | null;
}

export interface FloaterDialogueState {
  manuscriptTargetAvailable: boolean;
  hasDialogueLinePrompt: boolean;
  activeSourceId: string | null;
  errorSourceId: string | null;
}

export interface FloaterHover {
  closeFloaterId: string | null;
  collapseFloaterId: string | null;
  toggleFloaterId: string | null;
  dialogueFloaterId: string | null;
  chatFloaterId: string | null;
}

export interface FloaterSpawn {
  initials: string;
  sourceId: string;
  label: string | null;
}

export type FloaterResizeHandle = 'n' | 's' | 'e' | 'w' | 'ne' | 'nw' | 'se' | 'sw';

/**
 * The areas where a floater takes the mouse, in pixels below `safeTop`: its bubble, and the rectangles of its body, its
 * card and its visible buttons.
 */
export interface FloaterHitTarget {
  id: string;
  x: number;
  y: number;
  size: number;
  hitX?: number;
  hitY?: number;
  hitWidth?: number;
  hitHeight?: number;
  closeX?: number;
  closeY?: number;
  closeSize?: number;
  collapseX?: number;
  collapseY?: number;
  collapseWidth?: number;
  collapseHeight?: number;
  toggleX?: number;
  toggleY?: number;
  toggleWidth?: number;
  toggleHeight?: number;
  dialogueX?: number;
  dialogueY?: number;
  dialogueWidth?: number;
  dialogueHeight?: number;
  chatX?: number;
  chatY?: number;
  chatWidth?: number;
  chatHeight?: number;
  cardX?: number;
  cardY?: number;
  cardWidth?: number;
  cardHeight?: number;
  resizeHandles?: { id: FloaterResizeHandle; x: number; y: number; width: number; height: number }[];
}

/** Editing commands that only the browser can run as if the writer had pressed their keys. */
export const EDIT_COMMANDS = ['cut', 'copy', 'paste', 'pasteAndMatchStyle', 'selectAll'] as const;
export type EditCommand = (typeof EDIT_COMMANDS)[number];

/** Keys that work only when the browser itself gets them, with their virtual key codes. */
export const BROWSER_KEYS = { Tab: 9, PageUp: 33, PageDown: 34 } as const;
export interface BrowserKey {
  key: keyof typeof BROWSER_KEYS;
  shiftKey: boolean;
}
