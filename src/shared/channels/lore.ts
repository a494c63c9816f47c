/*
 * Declares the requests for lore groups, entries, their fields and options, the matches of
 * entries, and notes. Pages change records through synchronous writes, and two separate pushes
 * tell them that lore or notes have changed.
 */
import type { ListParams, ListResult } from '../records/common';
import type { LoreChangedEvent, NoteChangedEvent } from '../records/events';
import type {
  LoreEntry,
  LoreEntryInput,
  LoreEntryOutline,
  LoreEntryPatch,
  LoreField,
  LoreFieldInput,
  LoreFieldPatch,
  LoreFieldSelectOption,
  LoreFieldSelectOptionInput,
  LoreFieldSelectOptionPatch,
  LoreGroup,
  LoreGroupInput,
  LoreGroupPatch,
} from '../records/lore';
import type { LoreMatch, LoreMatchSyncRequest, LorePassage } from '../records/lore-matches';
import type { Note, NoteInput, NotePatch } from '../records/notes';
import { area, type Done, type One, push, records, requestWith, write } from './define';

export const loreGroups = area('lore-groups', records<LoreGroup, LoreGroupInput, LoreGroupPatch>());
/**
 * A page that needs only an overview takes `getOutline`, which spares it the long texts that the
 * record type can hold.
 */
export const loreEntries = area('lore-entries', {
  ...records<LoreEntry, LoreEntryInput, LoreEntryPatch>(),
  /** All entries of a novel and its series, without their long texts. */
  getOutline: requestWith<string, One<LoreEntryOutline[]>>(),
});

export const loreFields = area('lore-fields', {
  ...records<LoreField, LoreFieldInput, LoreFieldPatch>(),
  reorderOptions: write<{ loreFieldId: string; optionIds: string[] }, Done>(),
});

export const loreFieldSelectOptions = area(
  'lore-field-select-options',
  records<LoreFieldSelectOption, LoreFieldSelectOptionInput, LoreFieldSelectOptionPatch>(),
);

/**
 * No member here is a write, not even `sync`, so the handlers may return promises, and the order
 * of their effects isn't guaranteed as it is for writes.
 */
export const loreMatches = area('lore-matches', {
  getList: requestWith<ListParams<{ loreEntryId?: string }> | undefined, ListResult<LoreMatch>>(),
  getPassages: requestWith<LoreEntry['id'], One<LorePassage[]>>(),
  sync: requestWith<LoreMatchSyncRequest, One<{ count: number }>>(),
});

/**
 * Stands outside `area` because a push already names its full channel.
 */
export const loreEvents = { onChange: push<LoreChangedEvent>('lore:changed') };

export const notes = area('notes', records<Note, NoteInput, NotePatch>());
export const noteEvents = { onChange: push<NoteChangedEvent>('notes:changed') };
