import * as channels from '#shared/channels/index';
import type { LoreChangedEvent } from '#shared/records/events';
import type { LoreEntry } from '#shared/records/lore';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

export function registerLore(router: Router, services: Services): void {
  const { loreGroups, loreEntries, loreFields, loreFieldSelectOptions, loreMatches, notes } = services;

  const tell = (action: LoreChangedEvent['action']) => (entry: LoreEntry) => {
    if (entry) tellOfLoreEntry(services, action, entry);
  };

  answerRecords(router, channels.loreGroups, loreGroups);
  answerRecords(router, channels.loreEntries, loreEntries, {
    created: tell('created'),
    updated: tell('updated'),
    deleted: tell('deleted'),
  });
  answerRecords(router, channels.loreFields, loreFields);
  router.answer(channels.loreFields.reorderOptions, ({ loreFieldId, optionIds }) =>
    loreFields.reorderOptions(loreFieldId, optionIds),
  );
  answerRecords(router, channels.loreFieldSelectOptions, loreFieldSelectOptions);

  router.answer(channels.loreMatches.getList, (params) => loreMatches.listAll(params?.filter?.loreEntryId));
  answerData(router, channels.loreMatches.sync, (request) => loreMatches.sync(request));

  answerRecords(router, channels.notes, notes);
}

/** Every window hears of the entry. Its names are never spelling mistakes, so the novel's checks follow too. */
export function tellOfLoreEntry(
  { spellcheck, rechecks, broadcast }: Services,
  action: LoreChangedEvent['action'],
  { id, novelId = null, seriesId = null }: Pick<LoreEntry, 'id' | 'novelId' | 'seriesId'>,
): void {
  // The words of all novels: the entry may have belonged to another one.
  spellcheck.invalidateLoreWordsCache();
  rechecks.refreshNovelTextChecks(novelId);
  const change: LoreChangedEvent = { novelId, seriesId, entity: 'lore_entry', action, ids: [id] };
  broadcast(channels.loreEvents.onChange, change);
}
