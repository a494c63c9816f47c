import type { LoreChangedEvent } from '#shared/records/events';
import type { LoreEntry } from '#shared/records/lore';
import type {
  FloaterMode,
  FloaterSettings,
  FloaterView,
  LoreFloaterSetting,
} from '#shared/records/preferences';
import type {
  FloaterDialogueState,
  FloaterHover,
  FloaterOverlayState,
  FloaterSpawn,
} from '#shared/records/windows';
import { Signal } from '#shared/signal';
import { bridge } from '../kit/bridge';
import { queryClient } from '../kit/frame/PageProviders';
import { type FloaterArea, layoutFloater, settleFloaters } from './arrangement';
import { BUBBLE_SIZE, constrainDraggedPosition, findFreeFloaterSpot, type Position } from './bubbles';
import {
  canChatWithCharacter,
  floaterStateKey,
  hydrateFloater,
  normalizeInitials,
  type OverlayFloater,
  serializeFloaterSettings,
} from './floaters';
import { toHitTarget } from './hit-targets';
import { CARD } from './layout';

export interface OverlayView {
  enabled: boolean;
  suspended: boolean;
  safeTop: number;
  novelId: string | null;
  /** In the order of drawing: the last one is on top. */
  floaters: readonly OverlayFloater[];
  hover: FloaterHover;
  dialogue: FloaterDialogueState;
}

const noHover: FloaterHover = {
  closeFloaterId: null,
  collapseFloaterId: null,
  toggleFloaterId: null,
  dialogueFloaterId: null,
  chatFloaterId: null,
};

type ChangeOf = (floater: OverlayFloater) => Partial<OverlayFloater>;

const LABEL_FONT = '600 14px Roboto, Helvetica, Arial, sans-serif';

/**
 * The floaters over the manuscript of the open novel. The main window sends the novel and its stored floaters; from
 * then on they are changed and saved here.
 */
export class FloaterOverlay {
  view: OverlayView = {
    enabled: false,
    suspended: false,
    safeTop: 0,
    novelId: null,
    floaters: [],
    hover: noHover,
    dialogue: {
      manuscriptTargetAvailable: false,
      hasDialogueLinePrompt: false,
      activeSourceId: null,
      errorSourceId: null,
    },
  };
  private readonly changed = new Signal();
  private size = { width: window.innerWidth, height: window.innerHeight };
  /** The keys of the state that the main window has sent last, and of the one that was saved last. */
  private appliedKey: string | undefined;
  private savedKey: string | undefined;
  private loadCount = 0;
  /** Whether the stored floaters are loading. The list is incomplete then, and must be neither saved nor reported. */
  private isLoading = false;
  private isMouseCaptured = false;
  private sentSources: string | undefined;
  /** The floaters of deleted entries. An undo brings them back with their entries. */
  private deleted: readonly OverlayFloater[] = [];

  readonly subscribe = this.changed.subscribe;

  get area(): FloaterArea {
    const { width, height } = this.size;
    const maxX = Math.max(0, width - BUBBLE_SIZE);
    const maxY = Math.max(0, height - this.view.safeTop - BUBBLE_SIZE);
    return { bounds: { maxX, maxY }, font: LABEL_FONT };
  }

  /** Returns a function that saves the floaters and stops listening. */
  start(): () => void {
    const { floaterOverlay, loreEvents } = bridge;
    this.captureMouse(false);
    const endings = [
      floaterOverlay.onState((state) => this.apply(state)),
      floaterOverlay.onSpawn((spawn) => this.spawn(spawn)),
      floaterOverlay.onPinnedSources(({ sourceIds }) => this.removeUnpinned(sourceIds)),
      floaterOverlay.onHover((hover) => this.update({ hover })),
      floaterOverlay.onDialogueState((dialogue) => this.update({ dialogue })),
      loreEvents.onChange((change) => this.onLoreChange(change)),
    ];
    const resize = () => {
      this.size = { width: window.innerWidth, height: window.innerHeight };
      this.restorePositions(this.view.floaters);
    };
    window.addEventListener('resize', resize);
    floaterOverlay.getState().then((state) => this.apply(state));
    floaterOverlay.getDialogueState().then((dialogue) => this.update({ dialogue }));
    return () => {
      for (const end of endings) end();
      window.removeEventListener('resize', resize);
      this.save();
      this.captureMouse(false);
    };
  }

  /** Directs all mouse events to the overlay while a floater is dragged. The floaters are saved when the drag ends. */
  captureMouse(isCaptured: boolean) {
    this.isMouseCaptured = isCaptured;
    this.saveUnlessDragging();
    bridge.floaterOverlay.setMousePassthrough({ ignore: !isCaptured, lock: isCaptured });
  }

  find = (id: string) => this.view.floaters.find((floater) => floater.id === id);

  bringToFront(id: string) {
    const floater = this.find(id);
    if (floater && floater !== this.view.floaters.at(-1))
      this.setFloaters([...this.view.floaters.filter((other) => other !== floater), floater]);
  }

  drag(id: string, position: Position) {
    this.change(id, (floater) => constrainDraggedPosition(position, this.area.bounds, floater), id);
  }

  resize(id: string, extendedWidth: number, extendedHeight: number) {
    this.setFloaters(
      this.withChange(id, () => ({
        mode: 'extended',
        extendedWidth: Math.max(CARD.minWidth, extendedWidth),
        extendedHeight: Math.max(CARD.minHeight, extendedHeight),
      })),
    );
  }

  setMode(id: string, mode: FloaterMode) {
    this.change(id, () => ({ mode }), mode === 'minimal' ? undefined : id);
  }

  /** Opens the card with this view, or closes it when it shows this view already. */
  toggleCard(id: string, view: FloaterView) {
    this.change(
      id,
      (floater) => {
        const isOpen = floater.mode === 'extended' && floater.view === view;
        if (isOpen) return { mode: 'compact', allowChatCreate: false };
        return { mode: 'extended', view, allowChatCreate: view === 'chat' };
      },
      id,
    );
  }

  fallBackToPreview = (id: string) =>
    this.change(
      id,
      () => ({ view: 'preview', characterChatConversationId: undefined, allowChatCreate: false }),
      id,
    );

  setConversation = (id: string, characterChatConversationId: string) => {
    const floater = this.find(id);
    const isKnown = floater?.characterChatConversationId === characterChatConversationId;
    if (!floater || (isKnown && !floater.allowChatCreate)) return;
    this.setFloaters(this.withChange(id, () => ({ characterChatConversationId, allowChatCreate: false })));
  };

  remove(id: string) {
    this.setFloaters(this.view.floaters.filter((floater) => floater.id !== id));
  }

  private update(change: Partial<OverlayView>) {
    this.view = { ...this.view, ...change };
    this.changed.emit();
  }

  private withChange(id: string, changeOf: ChangeOf): OverlayFloater[] {
    return this.view.floaters.map((floater) =>
      floater.id === id ? { ...floater, ...changeOf(floater) } : floater,
    );
  }

  private change(id: string, changeOf: ChangeOf, lockedId?: string) {
    this.moveApart(this.withChange(id, changeOf), lockedId);
  }

  /** Moves overlapping floaters apart. The locked one, which the writer is moving, stays. */
  private moveApart(floaters: readonly OverlayFloater[], lockedId?: string) {
    const settled = settleFloaters(floaters, this.area, { lockedIds: lockedId ? [lockedId] : [] });
    this.setFloaters(
      settled.map((floater) => {
        const { x, y } = floater;
        const before = this.find(floater.id);
        return before?.x === x && before.y === y ? floater : { ...floater, home: { x, y } };
      }),
    );
  }

  /** Moves the floaters to the positions that the writer has chosen, as far as the resized window has room. */
  private restorePositions(floaters: readonly OverlayFloater[]) {
    this.setFloaters(
      settleFloaters(
        floaters.map((floater) => ({ ...floater, ...floater.home })),
        this.area,
      ),
    );
  }

  /** Replaces the list of floaters, and updates everything that depends on it. */
  private setFloaters(floaters: readonly OverlayFloater[]) {
    const allowed = floaters.map((floater) =>
      floater.view === 'chat' && floater.entry && !canChatWithCharacter(floater)
        ? { ...floater, view: 'preview' as const, allowChatCreate: false }
        : floater,
    );
    this.update({ floaters: allowed });
    this.reportHitTargets();
    this.sendPinnedSources();
    this.saveUnlessDragging();
  }

  private reportHitTargets() {
    const { enabled, suspended, safeTop, floaters } = this.view;
    const shownFloaters = enabled && !suspended ? floaters : [];
    bridge.floaterOverlay.updateHitTargets({
      safeTop,
      floaters: shownFloaters.map((floater) => toHitTarget(floater, layoutFloater(floater, this.area))),
    });
  }

  /** The pins are not sent while the overlay is off: a manuscript that is open again may not have loaded them yet. */
  private sendPinnedSources() {
    const sourceIds = [...new Set(this.view.floaters.flatMap(({ sourceId }) => sourceId ?? []))];
    const sources = sourceIds.join('|');
    if (sources === this.sentSources || this.isLoading || !this.view.enabled) return;
    this.sentSources = sources;
    bridge.floaterOverlay.syncPinnedSources({ sourceIds });
  }

  private apply({ enabled, suspended, safeTop, novelId, ...state }: FloaterOverlayState) {
    const hasMoved = safeTop !== this.view.safeTop;
    this.update({ enabled, suspended: enabled && suspended, safeTop });
    if (!enabled || suspended) this.update({ hover: noHover });
    const novel = enabled ? (novelId ?? this.view.novelId) : null;
    const settings = novel ? state.floaterSettings : null;
    const key = floaterStateKey(novel, settings);
    if (key !== this.appliedKey) {
      this.save();
      this.appliedKey = key;
      this.loadFloaters(novel, settings);
    } else if (hasMoved) this.restorePositions(this.view.floaters);
    else this.reportHitTargets();
  }

  private async loadFloaters(novelId: string | null, settings: FloaterSettings | null) {
    this.loadCount += 1;
    const load = this.loadCount;
    this.isLoading = true;
    this.savedKey = undefined;
    this.sentSources = undefined;
    this.deleted = [];
    // Entries that were pinned before the novel was known belong to this novel.
    this.update({ novelId, floaters: this.view.novelId ? [] : this.view.floaters });
    const stored = new Map(settings?.loreFloaters.map((floater) => [floater.sourceId, floater]));
    const entries = await Promise.all([...stored.keys()].map(fetchLoreEntry));
    // An entry may have been unpinned while these were loading.
    const { sourceIds } = await bridge.floaterOverlay.getPinnedSources();
    if (load !== this.loadCount) return;
    this.isLoading = false;
    const pinned = entries.flatMap((entry) =>
      entry && sourceIds.includes(entry.id)
        ? hydrateFloater(entry, createFloater(stored.get(entry.id)!))
        : [],
    );
    // An entry may have been pinned while the stored ones were loading.
    const spawned = this.view.floaters.filter(({ sourceId }) => !sourceId || !stored.has(sourceId));
    this.restorePositions([...pinned, ...spawned]);
  }

  private async spawn(spawn: FloaterSpawn) {
    const { sourceId } = spawn;
    const named = { initials: normalizeInitials(spawn.initials), label: spawn.label?.trim() || undefined };
    const { floaters } = this.view;
    const isThere = Boolean(sourceId) && floaters.some((floater) => floater.sourceId === sourceId);
    if (isThere)
      this.moveApart(
        floaters.map((floater) => (floater.sourceId === sourceId ? { ...floater, ...named } : floater)),
      );
    else {
      const position = findFreeFloaterSpot(floaters, this.area.bounds);
      this.moveApart([...floaters, { ...createFloater({ sourceId, ...position }), ...named }]);
    }
    // A new entry can be pinned before the program has stored it. It is missing then, but its floater stays.
    if (sourceId) await this.reloadEntries([sourceId], { removesMissing: false });
  }

  private removeUnpinned(sourceIds: readonly string[]) {
    const kept = this.view.floaters.filter(({ sourceId }) => !sourceId || sourceIds.includes(sourceId));
    if (kept.length < this.view.floaters.length) this.setFloaters(kept);
  }

  private async onLoreChange({ entity, action, ids = [] }: LoreChangedEvent) {
    if (entity === 'lore_match') return;
    // The cards read the custom details of their entries.
    queryClient.invalidateQueries({ predicate: ({ queryKey }) => String(queryKey[0]).startsWith('lore') });
    if (entity !== 'lore_entry') return;
    if (action === 'deleted') return this.removeDeleted(ids);
    this.bringBack(ids);
    await this.reloadEntries(ids, { removesMissing: true });
  }

  private removeDeleted(ids: readonly string[]) {
    const [deleted, others] = partition(this.view.floaters, ids);
    this.deleted = [...this.deleted, ...deleted];
    this.setFloaters(others);
  }

  private bringBack(ids: readonly string[]) {
    const [restored, others] = partition(this.deleted, ids);
    this.deleted = others;
    if (restored.length) this.restorePositions([...this.view.floaters, ...restored]);
  }

  private async reloadEntries(ids: readonly string[], { removesMissing }: { removesMissing: boolean }) {
    const shownIds = ids.filter((id) => this.view.floaters.some(({ sourceId }) => sourceId === id));
    if (!shownIds.length) return;
    const read = new Map(
      await Promise.all(shownIds.map(async (id) => [id, await fetchLoreEntry(id)] as const)),
    );
    const refreshed = this.view.floaters.map((floater) => {
      const entry = read.get(floater.sourceId ?? '');
      return entry ? hydrateFloater(entry, floater) : floater;
    });
    this.setFloaters(refreshed);
    if (removesMissing) this.removeDeleted(shownIds.filter((id) => !read.get(id)));
  }

  /** Saves at once: the writer may leave the manuscript and come back, and then the stored floaters are read. */
  private saveUnlessDragging() {
    if (this.view.enabled && !this.isMouseCaptured) this.save();
  }

  private async save() {
    const { novelId, floaters } = this.view;
    if (!novelId || this.isLoading) return;
    const floaterSettings = serializeFloaterSettings([...this.deleted, ...floaters]);
    const key = floaterStateKey(novelId, floaterSettings);
    if (key === this.savedKey) return;
    this.savedKey = key;
    try {
      await bridge.novelPreferences.save({ novelId, floaterSettings });
    } catch (error) {
      if (this.savedKey === key) this.savedKey = undefined;
      console.warn('Failed to persist floater preferences', error);
    }
  }
}

/** Separates the floaters of these entries from the others. */
function partition(floaters: readonly OverlayFloater[], ids: readonly string[]) {
  const isOfEntry = ({ sourceId = '' }: OverlayFloater) => ids.includes(sourceId);
  return [floaters.filter(isOfEntry), floaters.filter((floater) => !isOfEntry(floater))] as const;
}

const createFloater = (setting: Partial<LoreFloaterSetting> & Position): OverlayFloater => ({
  mode: 'minimal',
  view: 'preview',
  ...setting,
  id: crypto.randomUUID(),
  initials: '',
  home: { x: setting.x, y: setting.y },
  allowChatCreate: false,
});

/** An entry that cannot be read counts as missing. */
async function fetchLoreEntry(id: string): Promise<LoreEntry | null> {
  try {
    const { data } = await bridge.loreEntries.getOne(id);
    return data && data.state !== 'deleted' ? data : null;
  } catch (error) {
    console.warn('Failed to load lore entry for floaters', error);
    return null;
  }
}
