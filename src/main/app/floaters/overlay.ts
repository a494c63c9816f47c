import type { Layer, Page, Point } from '#host';
import * as channels from '#shared/channels/index';
import type {
  FloaterDialogueState,
  FloaterHitTarget,
  FloaterHover,
  FloaterOverlayState,
  FloaterSpawn,
} from '#shared/records/windows';
import { sendToWindow } from '../sending';
import type { ProgramWindows } from '../windows';
import { type FloaterHoverState, hitTestFloaters, NO_HOVER, readHitTargets, toHeight } from './hits';

const { floaterOverlay: events } = channels;

const OFF: FloaterOverlayState = {
  enabled: false,
  suspended: false,
  safeTop: 0,
  novelId: null,
  floaterSettings: null,
};
const SILENT: FloaterDialogueState = {
  manuscriptTargetAvailable: false,
  hasDialogueLinePrompt: false,
  activeSourceId: null,
  errorSourceId: null,
};

const toText = (value: unknown) => (typeof value === 'string' && value ? value : null);

/**
 * Lore entries pinned over the manuscript, on a page of their own that lies over the main window. The mouse passes
 * through it everywhere but on the floaters; where they are is known here, so that nobody has to ask a page.
 */
export class FloaterOverlay {
  private readonly windows: ProgramWindows;
  private layer: Layer | undefined;
  private opening: Promise<void> | undefined;
  private pointer: Point = { x: -1, y: -1, at: 0 };
  private hitTargets: { safeTop: number; floaters: FloaterHitTarget[] } = { safeTop: 0, floaters: [] };
  private hover: FloaterHover = NO_HOVER;
  private ignoresMouse = true;
  private isLocked = false;
  /** Pinned while the overlay's page was still on its way; null once it listens. */
  private waitingSpawns: FloaterSpawn[] | null = [];
  /** Pinned, and not yet told of by the overlay's page: what it says next may be older. */
  private readonly onTheWay = new Set<string>();
  state = OFF;
  dialogueState = SILENT;
  pinnedSources: string[] = [];

  constructor(windows: ProgramWindows) {
    this.windows = windows;
  }

  isOverlay(page: Page): boolean {
    return page === this.layer;
  }

  /** What the manuscript shows now. A page may send anything; what makes no sense counts as absent. */
  async updateState(wish: Partial<FloaterOverlayState>) {
    const enabled = Boolean(wish.enabled);
    const before = this.state;
    this.state = {
      enabled,
      suspended: enabled && wish.suspended === true,
      safeTop: toHeight(wish.safeTop),
      novelId: enabled ? toText(wish.novelId) : null,
      floaterSettings: (enabled && wish.floaterSettings) || null,
    };
    if (!enabled || showsOthers(this.state, before)) {
      this.pinnedSources = pinnedIn(this.state);
      this.onTheWay.clear();
    }
    if (enabled) await this.ensureFloaterOverlayWindow();
    else if (before.enabled) this.dialogueState = SILENT;
    if (!enabled || this.state.suspended) {
      this.isLocked = false;
      this.letMouseThrough(enabled ? this.state.safeTop : 0);
    }
    this.tellOverlay();
    this.syncOverlayVisibility();
  }

  updateDialogueState(wish: Partial<FloaterDialogueState>) {
    this.dialogueState = {
      manuscriptTargetAvailable: wish.manuscriptTargetAvailable === true,
      hasDialogueLinePrompt: wish.hasDialogueLinePrompt === true,
      activeSourceId: toText(wish.activeSourceId),
      errorSourceId: toText(wish.errorSourceId),
    };
    sendToWindow(this.layer, events.onDialogueState, this.dialogueState);
  }

  /** False when there is nothing to pin or nowhere to pin it. */
  async setPinnedSource({ sourceId, pinned, initials, label }: Partial<FloaterSpawn> & { pinned?: boolean }) {
    const id = toText(sourceId)?.trim();
    if (!id || !this.state.enabled) return false;
    await this.ensureFloaterOverlayWindow();
    if (!this.layer) return false;
    if (pinned === false) {
      this.onTheWay.delete(id);
      this.replacePinnedSources(this.pinnedSources.filter((source) => source !== id));
    } else {
      if (!this.pinnedSources.includes(id)) {
        this.onTheWay.add(id);
        this.replacePinnedSources([...this.pinnedSources, id]);
      }
      this.spawn({ initials: toText(initials) ?? '', sourceId: id, label: toText(toText(label)?.trim()) });
    }
    this.syncOverlayVisibility();
    return true;
  }

  /** The page hears everything before it asks for the first time. */
  answerState(page: Page): FloaterOverlayState {
    if (this.isOverlay(page)) {
      const waiting = this.waitingSpawns ?? [];
      this.waitingSpawns = null;
      for (const spawn of waiting) this.spawn(spawn);
    }
    return this.state;
  }

  private spawn(spawn: FloaterSpawn) {
    if (this.waitingSpawns) this.waitingSpawns.push(spawn);
    else sendToWindow(this.layer, events.onSpawn, spawn);
  }

  /** The overlay needs no answer to what it tells: by now it may show one more, which it would take for unpinned. */
  hearPinnedSources(sourceIds: unknown) {
    const told = distinctTexts(sourceIds);
    for (const id of told) this.onTheWay.delete(id);
    this.pinnedSources = [...told, ...this.onTheWay];
    sendToWindow(this.windows.main, events.onPinnedSources, { sourceIds: this.pinnedSources });
    this.syncOverlayVisibility();
  }

  private replacePinnedSources(sourceIds: string[]) {
    this.pinnedSources = distinctTexts(sourceIds);
    this.windows.broadcast(events.onPinnedSources, { sourceIds: this.pinnedSources });
  }

  /** A floater that moves under a resting pointer takes the mouse, or gives it up, at once. */
  updateHitTargets(sent: { safeTop?: unknown; floaters?: unknown }) {
    if (this.state.suspended) return this.letMouseThrough(toHeight(sent.safeTop));
    this.hitTargets = { safeTop: toHeight(sent.safeTop), floaters: readHitTargets(sent.floaters) };
    this.followPointer();
  }

  /** While a floater is dragged the overlay keeps the mouse, wherever it goes. */
  setMousePassthrough({ ignore, lock }: { ignore?: boolean; lock?: boolean }) {
    this.isLocked = lock === true;
    this.passMouse(ignore !== false);
  }

  async ensureFloaterOverlayWindow(): Promise<void> {
    if (this.layer) return;
    this.opening ??= this.open().finally(() => {
      this.opening = undefined;
    });
    await this.opening;
  }

  private async open() {
    const { main } = this.windows;
    if (!main) return;
    const layer = await main.openLayer('/floaters-overlay');
    this.layer = layer;
    const endings = [
      main.onPointerMove((point) => {
        this.pointer = point;
        this.followPointer();
      }),
      layer.onLoaded(() => {
        this.tellOverlay();
        this.passMouse(this.ignoresMouse);
        this.syncOverlayVisibility();
      }),
    ];
    layer.onGone(() => {
      for (const end of endings) end();
      this.layer = undefined;
      this.waitingSpawns = [];
    });
  }

  /** A suspended overlay stays, and does not look where the pointer is. An empty one would be a place that Tab stops at. */
  syncOverlayVisibility() {
    const { enabled, suspended } = this.state;
    this.layer?.show(enabled && this.pinnedSources.length > 0);
    this.windows.main?.watchPointer(Boolean(this.layer) && enabled && !suspended);
  }

  computeOverlayHover(): FloaterHoverState {
    const { safeTop, floaters } = this.hitTargets;
    const y = this.pointer.y - safeTop;
    return y < 0 ? { ...NO_HOVER, overTarget: false } : hitTestFloaters(this.pointer.x, y, floaters);
  }

  private followPointer() {
    if (this.isLocked || !this.state.enabled || this.state.suspended) return;
    const { overTarget, ...hover } = this.computeOverlayHover();
    this.showHover(hover);
    if (this.ignoresMouse === overTarget) this.passMouse(!overTarget);
  }

  private showHover(hover: FloaterHover) {
    const ids = Object.keys(NO_HOVER) as (keyof FloaterHover)[];
    if (ids.every((id) => hover[id] === this.hover[id])) return;
    this.hover = hover;
    sendToWindow(this.layer, events.onHover, hover);
  }

  private letMouseThrough(safeTop: number) {
    this.hitTargets = { safeTop, floaters: [] };
    this.showHover(NO_HOVER);
    this.passMouse(true);
  }

  private passMouse(ignores: boolean) {
    this.ignoresMouse = ignores;
    this.layer?.takeMouse(!ignores);
  }

  private tellOverlay() {
    sendToWindow(this.layer, events.onState, this.state);
    sendToWindow(this.layer, events.onHover, this.hover);
    this.windows.broadcast(events.onPinnedSources, { sourceIds: this.pinnedSources });
    sendToWindow(this.layer, events.onDialogueState, this.dialogueState);
  }
}

/** Resizing or suspending the overlay leaves the floaters as they are. */
function showsOthers(now: FloaterOverlayState, before: FloaterOverlayState): boolean {
  const shown = ({ enabled, novelId, floaterSettings }: FloaterOverlayState) =>
    JSON.stringify([enabled, novelId, floaterSettings]);
  return shown(now) !== shown(before);
}

function pinnedIn({ floaterSettings }: FloaterOverlayState): string[] {
  const floaters: unknown = floaterSettings?.loreFloaters;
  return Array.isArray(floaters) ? distinctTexts(floaters.map((floater) => floater?.sourceId)) : [];
}

function distinctTexts(values: unknown): string[] {
  return Array.isArray(values) ? [...new Set(values.filter((value) => toText(value) !== null))] : [];
}
