import * as channels from '#shared/channels/index';
import type { RecordChange } from '../records/record-changes';
import type { SpellcheckService } from '../textcheck/spellcheck-service';
import type { Broadcast } from './sending';
import type { TextRechecks } from './text-rechecks';

/** From so many scenes on, their novel is checked as a whole. */
const MANY_SCENES = 5;

interface Listeners {
  broadcast: Broadcast;
  spellcheck: Pick<SpellcheckService, 'invalidateLoreWordsCache'>;
  rechecks: Pick<TextRechecks, 'refreshSceneTextChecks' | 'refreshNovelTextChecks'>;
}

/** Tells the windows and the writing checks what has changed in the story, wherever the change came from. */
export class StoryNews {
  private untold: RecordChange[] = [];

  constructor(private readonly listeners: Listeners) {}

  /** All changes of one turn of the main loop are told together. */
  readonly hear = (changes: RecordChange[]) => {
    this.checkAgain(changes);
    if (!this.untold.length) setImmediate(() => this.tellWindows());
    this.untold.push(...changes);
  };

  /** The page in which the writer types has the text already, and no other shows it. */
  isKnownText(sceneId: string) {
    this.untold = this.untold.filter(({ id, action }) => id !== sceneId || action !== 'written');
  }

  private checkAgain(changes: RecordChange[]) {
    const { spellcheck, rechecks } = this.listeners;
    const of = (kind: RecordChange['record']) => changes.filter(({ record }) => record === kind);
    const entries = of('lore_entry');
    // The words of all novels: an entry may have belonged to another one.
    if (entries.length) spellcheck.invalidateLoreWordsCache();
    const scenes = of('scene').filter(({ action }) => action !== 'moved' && action !== 'reordered');
    const sceneIds = new Set(scenes.map(({ id }) => id));
    const areMany = sceneIds.size >= MANY_SCENES;
    if (!areMany) for (const id of sceneIds) void rechecks.refreshSceneTextChecks(id);
    const ofNovels = [...entries, ...of('check_settings'), ...(areMany ? scenes : [])];
    for (const novelId of new Set(ofNovels.map((change) => change.novelId)))
      void rechecks.refreshNovelTextChecks(novelId);
  }

  private tellWindows() {
    const { broadcast } = this.listeners;
    const changes = this.untold;
    this.untold = [];
    for (const group of alike(changes)) {
      const { record, novelId, seriesId } = group[0]!;
      const news = inShort(group);
      switch (record) {
        case 'check_settings':
        case 'connection':
        case 'model_overrides':
        case 'model_availability':
          break;
        case 'note':
          broadcast(channels.noteEvents.onChange, { novelId, entity: record, ...news });
          break;
        case 'prompt':
          broadcast(channels.prompts.onChange, { entity: record, ...news });
          break;
        case 'novel':
        case 'act':
        case 'chapter':
        case 'scene':
          broadcast(channels.novelStructureEvents.onChange, { novelId: novelId!, entity: record, ...news });
          break;
        default:
          broadcast(channels.loreEvents.onChange, { novelId, seriesId, entity: record, ...news });
      }
    }
  }
}

/** Changes of one kind of record in one novel or series. */
function alike(changes: RecordChange[]): RecordChange[][] {
  const groups = new Map<string, RecordChange[]>();
  for (const change of changes) {
    const key = [change.record, change.novelId, change.seriesId].join();
    const group = groups.get(key);
    if (group) group.push(change);
    else groups.set(key, [change]);
  }
  return [...groups.values()];
}

/** Of what happened to one record in a moment, the last of these says it all. */
const weights = ['reordered', 'updated', 'moved', 'created', 'deleted'] as const;
type Action = (typeof weights)[number];

function inShort(changes: RecordChange[]): { action: Action | 'batch'; ids: string[] } {
  const actions = new Map<string, Action>();
  for (const { id, action } of changes) {
    const next = weights.find((weight) => weight === action) ?? 'updated';
    if (weights.indexOf(next) >= weights.indexOf(actions.get(id) ?? 'reordered')) actions.set(id, next);
  }
  // Others move up or down where a record comes or goes: that is no news of its own.
  const news = [...actions].filter(([, action]) => action !== 'reordered');
  const told = news.length ? news : [...actions];
  const [first, ...others] = new Set(told.map(([, action]) => action));
  return { action: others.length ? 'batch' : first!, ids: told.map(([id]) => id) };
}
