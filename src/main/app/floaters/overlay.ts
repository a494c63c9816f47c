import type { Layer, Page } from '#host';
import * as channels from '#shared/channels/index';
import type { FloaterDialogueState, FloaterOverlayState, FloaterSpawn } from '#shared/records/windows';
import { sendToWindow } from '../broadcast';
import type { ProgramWindows } from '../windows';
import { toHeight } from './hit-test';
import { OverlayMouse } from './overlay-mouse';

const { floaterOverlay: events } = channels;

const OFF: FloaterOverlayState = {
  enabled: false,
  suspended: false,
  safeTop: 0,
  novelId: null,
  floaterSettings: null,
};
const NO_DIALOGUE: FloaterDialogueState = {
  manuscriptTargetAvailable: false,
  hasDialogueLinePrompt: false,
  activeSourceId: null,
  errorSourceId: null,
};

const toText = (value: unknown) => (typeof value === 'string' && value ? value : null);

/**
 * The page with the floaters: lore entries pinned over the manuscript, such as characters, who can be asked for a line of
 * dialogue. It covers the main window.
 */
export class FloaterOverlay {
  private layer: Layer | undefined;
  private opening: Promise<void> | undefined;
  readonly mouse = new OverlayMouse(() => this.layer);
  /** Floaters that were pinned before the overlay page was loaded. Null once it is. */
  private waitingSpawns: FloaterSpawn[] | null = [];
  /** Pinned entries that the overlay page has not confirmed. Its next list may be older and not contain them. */
  private readonly unconfirmedPins = new Set<string>();
  state = OFF;
  dialogueState = NO_DIALOGUE;
  pinnedSources: string[] = [];

  constructor(private readonly windows: ProgramWindows) {}

  /** Whether the floaters react to the mouse. */
  private get isActive(): boolean {
    return this.state.enabled && !this.state.suspended;
  }

  isOverlay(page: Page): boolean {
    return page === this.layer;
  }

  /** Sets the state of the manuscript. Invalid values count as missing. */
  async updateState(state: Partial<FloaterOverlayState>) {
    const enabled = Boolean(state.enabled);
    const before = this.state;
    this.state = {
      enabled,
      suspended: enabled && state.suspended === true,
      safeTop: toHeight(state.safeTop),
      novelId: enabled ? toText(state.novelId) : null,
      floaterSettings: (enabled && state.floaterSettings) || null,
    };
    if (!enabled || haveFloatersChanged(this.state, before)) {
      this.pinnedSources = pinnedSourcesOf(this.state);
      this.unconfirmedPins.clear();
    }
    if (enabled) await this.ensureFloaterOverlayWindow();
    else if (before.enabled) this.dialogueState = NO_DIALOGUE;
    if (!this.isActive) this.mouse.release();
    this.sendState();
    this.syncOverlayVisibility();
  }

  updateDialogueState(state: Partial<FloaterDialogueState>) {
    this.dialogueState = {
      manuscriptTargetAvailable: state.manuscriptTargetAvailable === true,
      hasDialogueLinePrompt: state.hasDialogueLinePrompt === true,
      activeSourceId: toText(state.activeSourceId),
      errorSourceId: toText(state.errorSourceId),
    };
    sendToWindow(this.layer, events.onDialogueState, this.dialogueState);
  }

  /** Returns false when the entry cannot be pinned. */
  async setPinnedSource({ sourceId, pinned, initials, label }: Partial<FloaterSpawn> & { pinned?: boolean }) {
    const id = toText(sourceId)?.trim();
    if (!id || !this.state.enabled) return false;
    await this.ensureFloaterOverlayWindow();
    if (!this.layer) return false;
    if (pinned === false) {
      this.unconfirmedPins.delete(id);
      this.replacePinnedSources(this.pinnedSources.filter((source) => source !== id));
    } else {
      if (!this.pinnedSources.includes(id)) {
        this.unconfirmedPins.add(id);
        this.replacePinnedSources([...this.pinnedSources, id]);
      }
      this.spawn({ initials: toText(initials) ?? '', sourceId: id, label: toText(label)?.trim() || null });
    }
    this.syncOverlayVisibility();
    return true;
  }

  /** Returns the state. The first call of the overlay shows that it is loaded, so waiting floaters are sent to it. */
  answerState(page: Page): FloaterOverlayState {
    if (this.isOverlay(page)) {
      const waitingSpawns = this.waitingSpawns ?? [];
      this.waitingSpawns = null;
      for (const spawn of waitingSpawns) this.spawn(spawn);
    }
    return this.state;
  }

  private spawn(spawn: FloaterSpawn) {
    if (this.waitingSpawns) this.waitingSpawns.push(spawn);
    else sendToWindow(this.layer, events.onSpawn, spawn);
  }

  /**
   * Takes the list of the overlay page. It is not sent back: if it is older, the overlay would remove its newest
   * floater.
   */
  receivePinnedSources(sourceIds: unknown) {
    const received = distinctTexts(sourceIds);
    for (const id of received) this.unconfirmedPins.delete(id);
    this.pinnedSources = [...received, ...this.unconfirmedPins];
    sendToWindow(this.windows.main, events.onPinnedSources, { sourceIds: this.pinnedSources });
    this.syncOverlayVisibility();
  }

  private replacePinnedSources(sourceIds: string[]) {
    this.pinnedSources = sourceIds;
    this.windows.broadcast(events.onPinnedSources, { sourceIds: this.pinnedSources });
  }

  updateHitTargets(payload: { safeTop?: unknown; floaters?: unknown }) {
    if (this.isActive) this.mouse.setTargets(payload);
    else this.mouse.release();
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
      main.onPointerMove((point) => this.mouse.moveTo(point)),
      layer.onLoaded(() => {
        this.sendState();
        this.mouse.restore();
        this.syncOverlayVisibility();
      }),
    ];
    layer.onGone(() => {
      for (const end of endings) end();
      this.layer = undefined;
      this.waitingSpawns = [];
    });
  }

  /**
   * A suspended overlay stays visible, but ignores the pointer. An empty one is hidden, so that Tab does not reach it.
   */
  syncOverlayVisibility() {
    this.layer?.show(this.state.enabled && this.pinnedSources.length > 0);
    this.windows.main?.watchPointer(Boolean(this.layer) && this.isActive);
  }

  private sendState() {
    sendToWindow(this.layer, events.onState, this.state);
    sendToWindow(this.layer, events.onHover, this.mouse.hover);
    this.windows.broadcast(events.onPinnedSources, { sourceIds: this.pinnedSources });
    sendToWindow(this.layer, events.onDialogueState, this.dialogueState);
  }
}

/** Whether the floaters must be loaded again. Not after the overlay was only resized or suspended. */
function haveFloatersChanged(now: FloaterOverlayState, before: FloaterOverlayState): boolean {
  const keyOf = ({ enabled, novelId, floaterSettings }: FloaterOverlayState) =>
    JSON.stringify([enabled, novelId, floaterSettings]);
  return keyOf(now) !== keyOf(before);
}

function pinnedSourcesOf({ floaterSettings }: FloaterOverlayState): string[] {
  const floaters: unknown = floaterSettings?.loreFloaters;
  return Array.isArray(floaters) ? distinctTexts(floaters.map((floater) => floater?.sourceId)) : [];
}

function distinctTexts(values: unknown): string[] {
  return Array.isArray(values) ? [...new Set(values.filter((value) => toText(value) !== null))] : [];
}
