import { useMemo } from 'react';
import { useNotify } from 'react-admin';
import { loreEntries } from '#shared/channels/lore';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { GoneError } from '#shared/errors';
import type {
  LoreEntry,
  LoreEntryInput,
  LoreEntryOutline,
  LoreEntryPatch,
  LoreEntryType,
} from '#shared/records/lore';
import type { TextSave } from '#shared/records/text-edit';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { useOpenNovelId } from '../kit/open-novel-id';
import { type ChangeOptions, newRow, useChange, withFields, withNew } from '../kit/records/pending-changes';
import { useSameValue } from '../kit/records/use-same-value';
import { createRequiredContext } from '../kit/required-context';
import { type FieldEdit, useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';

export type EntryChange = Omit<LoreEntryPatch, 'fields' | keyof TextSave>;

interface Draft {
  /** The entry, with the extra fields that lists show. */
  entry: LoreEntry & Pick<LoreEntryOutline, 'shownDetails'>;
  /** `begun` while all other fields on the page save first, and `sent` from the request for the new entry on. */
  creation?: 'begun' | 'sent';
}

/** New entries of this page. Each is stored when the writer fills in its first field. */
const drafts = new Map<string, Draft>();

export const draftOf = (id: string): LoreEntry | undefined => drafts.get(id)?.entry;

export function newEntry(type: LoreEntryType) {
  const lists = { promptInclusions: [], aliases: [], tags: [], shownDetails: [] };
  return { ...newRow(), ...lists, name: '', type, aiVisibility: 'visible' as const, description: '' };
}

/** Creates a draft and returns its id. */
export function createDraft(type: LoreEntryType): string {
  const entry = newEntry(type);
  drafts.set(entry.id, { entry });
  return entry.id;
}

/** The selector of the name field of an open entry. */
export const nameFieldOf = (id: string) => `[data-lore-entry="${id}"] input`;

type SaveOptions = TextSave & ChangeOptions;

/** The fields to update on the page at once. Long texts are left out, because their fields already show them. */
function shownIn(change: EntryChange): Partial<LoreEntry> {
  const { description: _, changedFields, removedFields, ...shown } = change;
  return shown;
}

const inputOf = ({ entry: { id, type } }: Draft, novelId: string, change: EntryChange): LoreEntryInput => {
  const { changedFields, removedFields: _, state: __, ...plainFields } = change;
  return { id, type, novelId, ...plainFields, fields: changedFields };
};

/** Saves the changes of one entry. Each save is passed to `saved`, which shows its answer on the page. */
export function useEntrySaving(id: string, saved: (save: Promise<LoreEntry>) => Promise<void>) {
  const novelId = useOpenNovelId()!;
  const notify = useNotify();
  const changeEntries = useChange<LoreEntry[]>('loreEntries');
  const undoActions = useOptionalUndoActions();
  return useMemo(() => {
    const create = async (draft: Draft, change: EntryChange, { hasOwnSteps, edit }: SaveOptions) => {
      const entry = { ...draft.entry, ...shownIn(change), novelId };
      draft.creation = 'begun';
      if (hasOwnSteps && !edit?.applied) undoActions?.beginCreation();
      try {
        const request = () => {
          draft.creation = 'sent';
          return bridge.loreEntries.create(inputOf(draft, novelId, change));
        };
        const show = withNew<LoreEntry>(entry);
        const creating = changeEntries(show, request, { hasOwnSteps }).then(({ data }) => data);
        await saved(creating);
        drafts.delete(id);
        notify('lore.entryDetail.createSuccess', { type: 'info', autoHideDuration: 2000 });
        return await creating;
      } catch (error) {
        // The next attempt of the field creates the entry again.
        draft.creation = undefined;
        throw error;
      }
    };
    const update = async (patch: LoreEntryPatch) => {
      const { data } = await bridge.loreEntries.update(id, patch);
      if (data) return data;
      const message = 'Lore entry to update not found';
      // A draft is still there if its creation was refused, and can be created again. Otherwise the entry was deleted.
      throw drafts.has(id) ? new Error(message) : new GoneError(message);
    };
    return {
      /** Saves a change and returns the updated entry. By default, the change is an undo step of its own. */
      async save(
        change: EntryChange,
        options: SaveOptions = { __undoGroupId: crypto.randomUUID() },
      ): Promise<LoreEntry> {
        const draft = drafts.get(id);
        if (draft && !draft.creation) return create(draft, change, options);
        // This field is one of those that save first. It goes on when the request for its entry was sent, which is at once.
        if (draft?.creation === 'begun') await undefined;
        const { hasOwnSteps, ...textSave } = options;
        const show = withFields<LoreEntry>(id, shownIn(change));
        const updating = changeEntries(show, () => update({ ...change, ...textSave }), { hasOwnSteps });
        await saved(updating);
        return updating;
      },
      /** The request that would save the change. The program sends it if the page closes or crashes before. */
      unsent(change: EntryChange, options: TextSave): UnsentRequest {
        const draft = drafts.get(id);
        return draft && !draft.creation
          ? requestOf(loreEntries.create, inputOf(draft, novelId, change))
          : requestOf(loreEntries.update, id, { ...change, ...options });
      },
    };
  }, [id, novelId, notify, changeEntries, undoActions, saved]);
}

type EntrySaving = ReturnType<typeof useEntrySaving>;

interface OpenEntry extends EntrySaving {
  /** The stored entry, or the initial fields of a draft. */
  entry: LoreEntry;
  isDraft: boolean;
}

export const [OpenEntryContext, useOpenEntry] = createRequiredContext<OpenEntry>(
  'useOpenEntry must be used within a LoreEntryDetail',
);

export function useEntryFailure() {
  const notify = useNotify();
  const translate = useTexts();
  const { isDraft } = useOpenEntry();
  return (message: string) => {
    const failure = translate(`lore.entryDetail.${isDraft ? 'createError' : 'saveError'}`);
    notify(`${failure}: ${message}`, { type: 'warning' });
  };
}

/** Marks a plain field of an entry. Undo there takes back the last saved change of the entry, not only of the field. */
export const entryUndoScope = { 'data-undo-scope': 'lore' };

type Field = keyof LoreEntry & keyof LoreEntryPatch;

function useSavedValue<Value>(name: string, stored: Value, changeTo: (value: Value) => EntryChange) {
  const { entry, save, unsent } = useOpenEntry();
  // Lists are merged with the changes of others. Of all other values, the writer's counts.
  const optionsOf = (__undoGroupId: string, { known, isAhead }: FieldEdit<Value>): TextSave =>
    Array.isArray(known) ? { __undoGroupId, edit: { known: changeTo(known), isAhead } } : { __undoGroupId };
  return useAutosave<Value>({
    statusKey: `lore-entry-${entry.id}-${name}`,
    stored,
    save: (value, groupId, edit) => save(changeTo(value), optionsOf(groupId, edit)),
    asRequest: (value, groupId, edit) => unsent(changeTo(value), optionsOf(groupId, edit)),
    onFailure: useEntryFailure(),
    isSame: isSameValue,
  });
}

/** One field of the open entry. Every field is saved separately, so that none waits for another or overwrites it. */
export const useEntryField = <Name extends Field>(name: Name) =>
  useSavedValue<LoreEntry[Name]>(name, useOpenEntry().entry[name], (value) => ({ [name]: value }));

/** One custom detail of the open entry, saved in the same way. */
export const useDetailField = <Value>(id: string, stored: Value, contentOf: (value: Value) => unknown) =>
  useSavedValue(`detail-${id}`, useSameValue(stored), (value) => ({
    changedFields: { [id]: contentOf(value) },
  }));
