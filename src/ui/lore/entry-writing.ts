import { createContext, useContext } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { UnsentRequest } from '#shared/channels/last-words';
import { loreEntries } from '#shared/channels/lore';
import { GoneError } from '#shared/errors';
import type { LoreEntry, LoreEntryInput, LoreEntryPatch, LoreEntryType } from '#shared/records/lore';
import { type AutosaveOptions, useAutosave } from '../kit/autosave';
import { bridge } from '../kit/bridge';
import { requestOf } from '../kit/last-words';
import { isSameValue, useSameValue } from '../kit/same-value';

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

  /** What the change would send, so that no word is lost with the page. */
  readonly unsent = (change: EntryChange, __undoGroupId: string): UnsentRequest | undefined => {
    if (this.entryId) return requestOf(loreEntries.update, this.entryId, { ...change, __undoGroupId });
    // The entry that is just being made would be there twice.
    return this.creation ? undefined : requestOf(loreEntries.create, this.beginWith(change));
  };

  private async update(id: string, patch: LoreEntryPatch): Promise<LoreEntry> {
    const { data } = await bridge.loreEntries.update(id, patch);
    if (!data) throw new GoneError('Lore entry to update not found');
    return data;
  }

  private beginWith(change: EntryChange): LoreEntryInput {
    const { changedFields, removedFields: _, state: __, __known, __stepped, ...begun } = change;
    return { ...this.draft, ...begun, fields: changedFields };
  }

  private async create(change: EntryChange) {
    const creating = bridge.loreEntries.create(this.beginWith(change));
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
  unsent: EntryWriter['unsent'];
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

/** For a plain field: the keys of undo take back what was saved in one go, wherever in the entry it was. */
export const historyOfEntry = { 'data-undo-scope': 'lore' };

type Field = keyof LoreEntry & keyof LoreEntryPatch;

/** One field of the open entry, saved by itself: what is written in the others never waits for it, nor gives way. */
export function useEntryField<Name extends Field>(name: Name) {
  const { entry, editingKey, save, unsent } = useOpenEntry();
  return useAutosave<LoreEntry[Name]>({
    statusKey: `lore-entry-${editingKey}-${name}`,
    stored: entry[name],
    save: (value, undoGroupId) => save({ [name]: value }, undoGroupId),
    asRequest: (value, undoGroupId) => unsent({ [name]: value }, undoGroupId),
    onFailure: useEntryFailure(),
    isSame: isSameValue,
  });
}

/** The same for a custom detail. */
export function useDetailField<Value>(
  fieldId: string,
  options: Pick<AutosaveOptions<Value>, 'stored'> & { contentOf: (value: Value) => unknown },
) {
  const { editingKey, save, unsent } = useOpenEntry();
  const changeTo = (value: Value) => ({ changedFields: { [fieldId]: options.contentOf(value) } });
  return useAutosave<Value>({
    statusKey: `lore-entry-${editingKey}-detail-${fieldId}`,
    stored: useSameValue(options.stored),
    save: (value, undoGroupId) => save(changeTo(value), undoGroupId),
    asRequest: (value, undoGroupId) => unsent(changeTo(value), undoGroupId),
    onFailure: useEntryFailure(),
    isSame: isSameValue,
  });
}
