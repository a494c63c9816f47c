import type { LoreChangedEvent } from '#shared/records/events';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import type { FloaterMode, FloaterSettings, FloaterView } from '#shared/records/preferences';
import type {
  FloaterDialogueState,
  FloaterHover,
  FloaterOverlayState,
  FloaterSpawn,
} from '#shared/records/windows';
import { bridge } from '../kit/bridge';
import { detailsOf, entriesIn } from '../lore/custom-details';
import { BUBBLE_SIZE, constrainDraggedPosition, findFreeFloaterSpot, type Position } from './bubbles';
import {
  canChatWithCharacter,
  floaterStateKey,
  hasFloaterLabel,
  hasFloaterPreview,
  hydrateFloater,
  normalizeInitials,
  type OverlayFloater,
  serializeFloaterSettings,
} from './floaters';
import { toHitTarget } from './hit-targets';
import { CARD } from './layout';
import { fetchLoreEntry, fetchLoreFields, fetchSeriesId } from './pinned-lore';
import { type FloaterArea, layoutFloater, settleFloaters } from './settling';

export interface OverlayView {
  enabled: boolean;
  suspended: boolean;
  safeTop: number;
  novelId: string | null;
  /** In the order in which they are drawn, the last one on top. */
  floaters: readonly OverlayFloater[];
  fields: ReadonlyMap<string, LoreField>;
  /** Entries that the details of pinned ones lead to. */
  referenced: ReadonlyMap<string, LoreEntry | null>;
  hover: FloaterHover;
  dialogue: FloaterDialogueState;
}

const nothingHovered: FloaterHover = {
  closeFloaterId: null,
  collapseFloaterId: null,
  toggleFloaterId: null,
  dialogueFloaterId: null,
  chatFloaterId: null,
};

const LABEL_FONT = '600 14px Roboto, Helvetica, Arial, sans-serif';

/**
 * The floaters over the manuscript of the open novel. The main window says for which novel and since when; from then
 * on they are kept and stored here.
 */
export class FloaterOverlay {
  view: OverlayView = {
    enabled: false,
    suspended: false,
    safeTop: 0,
    novelId: null,
    floaters: [],
    fields: new Map(),
    referenced: new Map(),
    hover: nothingHovered,
    dialogue: {
      manuscriptTargetAvailable: false,
      hasDialogueLinePrompt: false,
      activeSourceId: null,
      errorSourceId: null,
    },
  };
  /** What stands unsent in the chats, by character: a card may be closed in the middle of a question. */
  readonly chatDrafts = new Map<string, string>();
  private readonly listeners = new Set<() => void>();
  private size = { width: window.innerWidth, height: window.innerHeight };
  private seriesId: string | null = null;
  private settings: FloaterSettings | null = null;
  private appliedKey: string | undefined;
  private savedKey: string | undefined;
  private load = 0;
  private isLoading = false;
  private isHeld = false;
  private toldSources: string | undefined;
  private floaterCount = 0;

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  get area(): FloaterArea {
    const { width, height } = this.size;
    const maxX = Math.max(0, width - BUBBLE_SIZE);
    const maxY = Math.max(0, height - this.view.safeTop - BUBBLE_SIZE);
    return { bounds: { maxX, maxY }, font: LABEL_FONT };
  }

  /** Returns what ends it; the floaters are stored then. */
  start(): () => void {
    const { floaterOverlay, loreEvents } = bridge;
    this.holdMouse(false);
    const endings = [
      floaterOverlay.onState((state) => this.apply(state)),
      floaterOverlay.onSpawn((spawn) => this.spawn(spawn)),
      floaterOverlay.onPinnedSources(({ sourceIds }) => this.keepOnly(sourceIds)),
      floaterOverlay.onHover((hover) => this.show({ hover: { ...nothingHovered, ...hover } })),
      floaterOverlay.onDialogueState((dialogue) => this.show({ dialogue })),
      loreEvents.onChange((change) => this.follow(change)),
    ];
    const resize = () => {
      this.size = { width: window.innerWidth, height: window.innerHeight };
      this.placeAgain(this.view.floaters);
    };
    window.addEventListener('resize', resize);
    floaterOverlay.getState().then((state) => this.apply(state));
    floaterOverlay.getDialogueState().then((dialogue) => this.show({ dialogue }));
    return () => {
      for (const end of endings) end();
      window.removeEventListener('resize', resize);
      this.save();
      this.holdMouse(false);
    };
  }

  /** While something is dragged, the pointer belongs to the floaters wherever it goes. It is stored when it is let go. */
  holdMouse(isHeld: boolean) {
    this.isHeld = isHeld;
    this.keep();
    bridge.floaterOverlay.setMousePassthrough({ ignore: !isHeld, lock: isHeld });
  }

  find = (id: string) => this.view.floaters.find((floater) => floater.id === id);

  bringToFront(id: string) {
    const floater = this.find(id);
    if (floater && floater !== this.view.floaters.at(-1))
      this.set([...this.view.floaters.filter((other) => other !== floater), floater]);
  }

  drag(id: string, position: Position) {
    this.change(id, (floater) => constrainDraggedPosition(position, this.area.bounds, floater), id);
  }

  resize(id: string, extendedWidth: number, extendedHeight: number) {
    const size = {
      extendedWidth: Math.max(CARD.minWidth, extendedWidth),
      extendedHeight: Math.max(CARD.minHeight, extendedHeight),
    };
    this.set(
      this.view.floaters.map((floater) =>
        floater.id === id ? { ...floater, ...size, mode: 'extended' } : floater,
      ),
    );
  }

  setMode(id: string, mode: FloaterMode) {
    this.change(
      id,
      (floater) => ({ mode: possibleMode(floater, mode) }),
      mode === 'minimal' ? undefined : id,
    );
  }

  /** Opens the card on this side, or closes it when it shows that side already. */
  toggleCard(id: string, view: FloaterView) {
    this.change(
      id,
      (floater) => {
        const isOpen = floater.mode === 'extended' && floater.view === view;
        if (isOpen) return { mode: possibleMode(floater, 'compact'), allowChatCreate: false };
        return { mode: possibleMode(floater, 'extended'), view, allowChatCreate: view === 'chat' };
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

  setConversation = (id: string, conversationId: string | null) => {
    const characterChatConversationId = conversationId?.trim() || undefined;
    const floater = this.find(id);
    const isKnown = floater?.characterChatConversationId === characterChatConversationId;
    if (!floater || (isKnown && !floater.allowChatCreate)) return;
    const changed = { ...floater, characterChatConversationId, allowChatCreate: false };
    this.set(this.view.floaters.map((other) => (other === floater ? changed : other)));
  };

  remove(id: string) {
    this.set(this.view.floaters.filter((floater) => floater.id !== id));
  }

  requestDialogueLine({ sourceId }: OverlayFloater) {
    if (sourceId && !this.view.dialogue.activeSourceId)
      bridge.floaterOverlay.requestDialogueLine({ sourceId });
  }

  private show(change: Partial<OverlayView>) {
    this.view = { ...this.view, ...change };
    for (const listener of this.listeners) listener();
  }

  private change(
    id: string,
    changeOf: (floater: OverlayFloater) => Partial<OverlayFloater>,
    lockedId?: string,
  ) {
    const changed = this.view.floaters.map((floater) =>
      floater.id === id ? { ...floater, ...changeOf(floater) } : floater,
    );
    this.place(changed, lockedId);
  }

  /** Everyone makes way for the one that the writer is moving. */
  private place(floaters: readonly OverlayFloater[], lockedId?: string) {
    const settled = settleFloaters(floaters, this.area, { lockedIds: lockedId ? [lockedId] : [] });
    this.set(
      settled.map((floater) => {
        const { x, y } = floater;
        const before = this.find(floater.id);
        return before?.x === x && before.y === y ? floater : { ...floater, home: { x, y } };
      }),
    );
  }

  /** In another window everyone stands where the writer had them, as far as it has room. */
  private placeAgain(floaters: readonly OverlayFloater[]) {
    this.set(
      settleFloaters(
        floaters.map((floater) => ({ ...floater, ...floater.home })),
        this.area,
      ),
    );
  }

  /** The one way to another list: what hangs on it follows. */
  private set(floaters: readonly OverlayFloater[]) {
    const allowed = floaters.map((floater) =>
      floater.view === 'chat' && floater.entry && !canChatWithCharacter(floater)
        ? { ...floater, view: 'preview' as const, allowChatCreate: false }
        : floater,
    );
    this.show({ floaters: allowed });
    this.reportHitTargets();
    this.tellSources();
    this.readReferenced();
    this.keep();
  }

  private reportHitTargets() {
    const { enabled, suspended, safeTop, floaters } = this.view;
    const shown = enabled && !suspended ? floaters : [];
    bridge.floaterOverlay.updateHitTargets({
      safeTop,
      floaters: shown.map((floater) => toHitTarget(floater, layoutFloater(floater, this.area))),
    });
  }

  private tellSources() {
    const sourceIds = [...new Set(this.view.floaters.flatMap(({ sourceId }) => sourceId ?? []))];
    const sources = sourceIds.join('|');
    if (sources === this.toldSources || this.isLoading) return;
    this.toldSources = sources;
    bridge.floaterOverlay.syncPinnedSources({ sourceIds });
  }

  private async readReferenced() {
    const { floaters, referenced } = this.view;
    const wanted = floaters
      .flatMap(({ entry }) => (entry ? [...detailsOf(entry).values()] : []))
      .flatMap(entriesIn);
    const missing = [...new Set(wanted)].filter((id) => !referenced.has(id));
    if (!missing.length) return;
    // Known from now on, so that nobody asks twice.
    this.show({ referenced: new Map([...referenced, ...missing.map((id) => [id, null] as const)]) });
    const read = await Promise.all(missing.map(async (id) => [id, await fetchLoreEntry(id)] as const));
    this.show({ referenced: new Map([...this.view.referenced, ...read]) });
  }

  private apply({ enabled, suspended, safeTop, novelId, ...state }: FloaterOverlayState) {
    const isMoved = safeTop !== this.view.safeTop;
    this.show({ enabled, suspended: enabled && suspended, safeTop });
    if (!enabled || suspended) this.show({ hover: nothingHovered });
    const novel = enabled ? (novelId ?? this.view.novelId) : null;
    const settings = novel ? state.floaterSettings : null;
    const key = floaterStateKey(novel, settings);
    if (key !== this.appliedKey) {
      this.save();
      this.appliedKey = key;
      this.loadFloaters(novel, settings);
    } else if (isMoved) this.placeAgain(this.view.floaters);
    else this.reportHitTargets();
  }

  private async loadFloaters(novelId: string | null, settings: FloaterSettings | null) {
    this.load += 1;
    const load = this.load;
    this.isLoading = true;
    this.settings = settings;
    this.savedKey = undefined;
    // What was pinned before the novel was known belongs to it.
    this.show({ novelId, floaters: this.view.novelId ? [] : this.view.floaters });
    const seriesId = novelId && (await fetchSeriesId(novelId));
    const stored = new Map(this.settings?.loreFloaters.map((floater) => [floater.sourceId, floater]));
    const [fields, read] = await Promise.all([
      novelId ? fetchLoreFields(novelId, seriesId) : new Map<string, LoreField>(),
      Promise.all(
        [...stored.values()].map(async (setting) => {
          const entry = await fetchLoreEntry(setting.sourceId);
          return entry && hydrateFloater(entry, this.floaterOf(setting));
        }),
      ),
    ]);
    if (load !== this.load) return;
    this.seriesId = seriesId;
    this.isLoading = false;
    this.show({ fields });
    // One may have been pinned while the others were read.
    const spawned = this.view.floaters.filter(({ sourceId }) => !sourceId || !stored.has(sourceId));
    this.placeAgain([...read.filter((floater) => floater !== null), ...spawned]);
  }

  private floaterOf(setting: Partial<FloaterSettings['loreFloaters'][number]> & Position): OverlayFloater {
    this.floaterCount += 1;
    return {
      id: `floater-${this.floaterCount}`,
      sourceId: setting.sourceId,
      initials: '',
      x: setting.x,
      y: setting.y,
      home: { x: setting.x, y: setting.y },
      mode: setting.mode ?? 'minimal',
      view: setting.view ?? 'preview',
      characterChatConversationId: setting.characterChatConversationId ?? undefined,
      allowChatCreate: false,
      compactSide: setting.compactSide ?? undefined,
      extendedWidth: setting.extendedWidth ?? undefined,
      extendedHeight: setting.extendedHeight ?? undefined,
    };
  }

  private async spawn(spawn: FloaterSpawn) {
    const initials = normalizeInitials(spawn.initials);
    if (!initials) return;
    const { sourceId } = spawn;
    const named = { initials, label: spawn.label?.trim() || undefined };
    const { floaters } = this.view;
    const isThere = Boolean(sourceId) && floaters.some((floater) => floater.sourceId === sourceId);
    if (isThere)
      this.place(
        floaters.map((floater) => (floater.sourceId === sourceId ? { ...floater, ...named } : floater)),
      );
    else {
      const spot = findFreeFloaterSpot(floaters, this.area.bounds);
      this.place([...floaters, { ...this.floaterOf({ sourceId, ...spot }), ...named }]);
    }
    if (sourceId) await this.readAgain([sourceId], { removesMissing: false });
  }

  private keepOnly(sourceIds: readonly string[]) {
    const kept = this.view.floaters.filter(({ sourceId }) => !sourceId || sourceIds.includes(sourceId));
    if (kept.length < this.view.floaters.length && !this.isLoading) this.set(kept);
  }

  private async follow({ novelId, seriesId, entity, action, ids = [] }: LoreChangedEvent) {
    const own = this.view.novelId;
    if (!own || (novelId !== own && !(this.seriesId && seriesId === this.seriesId))) return;
    if (entity !== 'lore_entry') return this.show({ fields: await fetchLoreFields(own, this.seriesId) });
    if (action === 'deleted')
      this.set(this.view.floaters.filter(({ sourceId }) => !sourceId || !ids.includes(sourceId)));
    else await this.readAgain(ids, { removesMissing: true });
  }

  private async readAgain(ids: readonly string[], { removesMissing }: { removesMissing: boolean }) {
    const shown = ids.filter((id) => this.view.floaters.some(({ sourceId }) => sourceId === id));
    const read = new Map(await Promise.all(shown.map(async (id) => [id, await fetchLoreEntry(id)] as const)));
    if (!shown.length) return;
    const refreshed = this.view.floaters.flatMap((floater) => {
      const entry = read.get(floater.sourceId ?? '');
      if (entry) return hydrateFloater(entry, floater) ?? floater;
      return entry === null && removesMissing ? [] : floater;
    });
    this.set(refreshed);
  }

  /** At once: whoever leaves the manuscript and comes back reads what is stored. */
  private keep() {
    if (this.view.enabled && !this.isHeld) this.save();
  }

  private async save() {
    const { novelId, floaters } = this.view;
    if (!novelId || this.isLoading) return;
    const floaterSettings = serializeFloaterSettings(floaters);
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

/** A card needs an entry to show, a bar a label. */
function possibleMode(floater: OverlayFloater, wanted: FloaterMode): FloaterMode {
  if (wanted === 'extended' && hasFloaterPreview(floater)) return 'extended';
  return wanted !== 'minimal' && hasFloaterLabel(floater) ? 'compact' : 'minimal';
}
