import { createContext, useContext } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { loreEntries } from '#shared/channels/lore';
import { GoneError } from '#shared/errors';
import type { LoreEntry, LoreEntryPatch, LoreEntryType } from '#shared/records/lore';
import { type AutosaveOptions, useAutosave } from '../kit/autosave';
import { bridge } from '../kit/bridge';
import { requestOf } from '../kit/last-words';
import { useSameValue } from '../kit/same-value';

export type EntryChange = Omit<LoreEntryPatch, 'fields' | '__undoGroupId'>;

/** Stores what the writer changes in one entry. A draft becomes an entry with the first of it, and only once. */
export class EntryWriter {
  private creation: Promise<string> | undefined;

  constructor(
    private entryId: string | null,
    private readonly draft: { novelId: string; type: LoreEntryType | null },
    private readonly listeners: {
      created: (entry: LoreEntry) => void;
      saved: (save: Promise<LoreEntry>) => Promise<void>;
    },
  ) {}

  readonly save = async (change: EntryChange, __undoGroupId?: string): Promise<void> => {
    if (!this.entryId && !this.creation) return this.create(change);
    const id = this.entryId ?? (await this.creation!);
    await this.listeners.saved(this.update(id, { ...change, __undoGroupId }));
  };

  private async update(id: string, patch: LoreEntryPatch): Promise<LoreEntry> {
    const { data } = await bridge.loreEntries.update(id, patch);
    if (!data) throw new GoneError('Lore entry to update not found');
    return data;
  }

  private async create({
    changedFields,
    removedFields: _,
    state: __,
    __stepped: ___,
    ...change
  }: EntryChange) {
    const creating = bridge.loreEntries.create({ ...this.draft, ...change, fields: changedFields });
    this.creation = creating.then(({ data }) => data.id);
    try {
      const { data } = await creating;
      this.entryId = data.id;
      this.listeners.created(data);
    } finally {
      this.creation = undefined;
    }
  }
}

interface OpenEntry {
  /** As the program has it; of a draft, what it will begin with. */
  entry: LoreEntry;
  isDraft: boolean;
  /** Under which its unsaved changes are found again. */
  editingKey: string;
  save: EntryWriter['save'];
}

export const OpenEntryContext = createContext<OpenEntry | null>(null);

/** The entry whose editor this is. */
export function useOpenEntry(): OpenEntry {
  const entry = useContext(OpenEntryContext);
  if (!entry) throw new Error('useOpenEntry must be used within a LoreEntryDetail');
  return entry;
}

export function useEntryFailure() {
  const notify = useNotify();
  const translate = useTranslate();
  const { isDraft } = useOpenEntry();
  return (message: string) => {
    const failure = translate(`lore.entryDetail.${isDraft ? 'createError' : 'saveError'}`);
    notify(`${failure}: ${message}`, { type: 'warning' });
  };
}

/** What a change of the open entry would send, so that no word is lost with the page. A draft is nowhere yet. */
export function useUnsentChange() {
  const { entry, isDraft } = useOpenEntry();
  if (isDraft) return undefined;
  return (change: EntryChange, __undoGroupId: string) =>
    requestOf(loreEntries.update, entry.id, { ...change, __undoGroupId });
}

/** For a plain field: the keys of undo take back what was saved in one go, wherever in the entry it was. */
export const historyOfEntry = { 'data-undo-scope': 'lore' };

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

type Field = keyof LoreEntry & keyof LoreEntryPatch;

/** One field of the open entry, saved by itself: what is written in the others never waits for it, nor gives way. */
export function useEntryField<Name extends Field>(name: Name) {
  const { entry, editingKey, save } = useOpenEntry();
  const unsent = useUnsentChange();
  return useAutosave<LoreEntry[Name]>({
    statusKey: `lore-entry-${editingKey}-${name}`,
    stored: entry[name],
    save: (value, undoGroupId) => save({ [name]: value }, undoGroupId),
    asRequest: unsent && ((value, undoGroupId) => unsent({ [name]: value }, undoGroupId)),
    onFailure: useEntryFailure(),
    isSame,
  });
}

/** The same for a custom detail. */
export function useDetailField<Value>(
  fieldId: string,
  options: Pick<AutosaveOptions<Value>, 'stored'> & { contentOf: (value: Value) => unknown },
) {
  const { editingKey, save } = useOpenEntry();
  const unsent = useUnsentChange();
  const changeTo = (value: Value) => ({ changedFields: { [fieldId]: options.contentOf(value) } });
  return useAutosave<Value>({
    statusKey: `lore-entry-${editingKey}-detail-${fieldId}`,
    stored: useSameValue(options.stored),
    save: (value, undoGroupId) => save(changeTo(value), undoGroupId),
    asRequest: unsent && ((value, undoGroupId) => unsent(changeTo(value), undoGroupId)),
    onFailure: useEntryFailure(),
    isSame,
  });
}
