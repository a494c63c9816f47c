import * as channels from '#shared/channels/index';
import { groupBy } from '../records/collections';
import type { RecordChange } from '../records/watch-records';
import type { SpellcheckService } from '../textcheck/spellcheck-service';
import type { Broadcast } from './broadcast';
import type { TextRechecks } from './text-rechecks';

/** The number of changed scenes from which the whole novel is checked again. */
const MANY_SCENES = 5;

interface Listeners {
  broadcast: Broadcast;
  spellcheck: Pick<SpellcheckService, 'invalidateLoreWordsCache'>;
  rechecks: Pick<TextRechecks, 'refreshSceneTextChecks' | 'refreshNovelTextChecks'>;
}

/** Notifies the windows and the writing checks of all changes in the story, whatever has made them. */
export class StoryChangeEvents {
  private pending: RecordChange[] = [];

  constructor(private readonly listeners: Listeners) {}

  /** Collects changes. All changes of one turn of the event loop are sent together. */
  readonly handleChanges = (changes: RecordChange[]) => {
    this.recheck(changes);
    if (!this.pending.length) setImmediate(() => this.sendEvents());
    this.pending.push(...changes);
  };

  /** Drops the event for the text of a scene. The page that has saved it has the text, and no other page shows it. */
  dropTextEvent(sceneId: string) {
    // The save is reported in a microtask, which begins before this one.
    queueMicrotask(() => {
      this.pending = this.pending.filter(({ id, action }) => id !== sceneId || action !== 'written');
    });
  }

  private recheck(changes: RecordChange[]) {
    const { spellcheck, rechecks } = this.listeners;
    const changesOf = (kind: RecordChange['record']) => changes.filter(({ record }) => record === kind);
    const entries = changesOf('lore_entry');
    // The cache is emptied for all novels, because the entry may have belonged to another one before.
    if (entries.length) spellcheck.invalidateLoreWordsCache();
    const scenes = changesOf('scene').filter(({ action }) => action !== 'moved' && action !== 'reordered');
    const sceneIds = new Set(scenes.map(({ id }) => id));
    const areMany = sceneIds.size >= MANY_SCENES;
    if (!areMany) for (const id of sceneIds) void rechecks.refreshSceneTextChecks(id);
    const ofNovels = [...entries, ...changesOf('check_settings'), ...(areMany ? scenes : [])];
    for (const novelId of new Set(ofNovels.map((change) => change.novelId)))
      void rechecks.refreshNovelTextChecks(novelId);
  }

  private sendEvents() {
    const { broadcast } = this.listeners;
    const changes = this.pending;
    this.pending = [];
    const groups = groupBy(changes, ({ record, novelId, seriesId }) => [record, novelId, seriesId].join());
    for (const group of groups.values()) {
      const { record, novelId, seriesId } = group[0]!;
      const summary = summarize(group);
      switch (record) {
        // `broadcastModelChanges` sends the events for these.
        case 'connection':
        case 'model_overrides':
        case 'model_availability':
          break;
        case 'check_settings':
          broadcast(channels.novelPreferences.onChange, undefined);
          break;
        case 'history':
          broadcast(channels.undoHistory.onChange, undefined);
          break;
        case 'note':
          broadcast(channels.noteEvents.onChange, { novelId, entity: record, ...summary });
          break;
        case 'prompt':
          broadcast(channels.prompts.onChange, { entity: record, ...summary });
          break;
        case 'novel':
        case 'act':
        case 'chapter':
        case 'scene':
          broadcast(channels.novelStructureEvents.onChange, {
            novelId: novelId!,
            entity: record,
            ...summary,
          });
          break;
        default:
          broadcast(channels.loreEvents.onChange, { novelId, seriesId, entity: record, ...summary });
      }
    }
  }
}

/** Actions by importance. If a record has several changes, the last one in this list is sent. */
const actionsByImportance = ['reordered', 'updated', 'moved', 'created', 'deleted'] as const;
type Action = (typeof actionsByImportance)[number];

function summarize(changes: RecordChange[]): { action: Action | 'batch'; ids: string[] } {
  const actions = new Map<string, Action>();
  for (const { id, action } of changes) {
    const next = action === 'written' || action === 'tested' ? 'updated' : action;
    if (actionsByImportance.indexOf(next) >= actionsByImportance.indexOf(actions.get(id) ?? 'reordered'))
      actions.set(id, next);
  }
  // Adding or removing a record changes the order of the others. That needs no event of its own.
  const important = [...actions].filter(([, action]) => action !== 'reordered');
  const reported = important.length ? important : [...actions];
  const [first, ...others] = new Set(reported.map(([, action]) => action));
  return { action: others.length ? 'batch' : first!, ids: reported.map(([id]) => id) };
}
