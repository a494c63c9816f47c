/*
 * Answers requests for lore: its groups, entries, fields and select options, the places where
 * entries are matched in the text, and the notes. Most are plain record sets, extended by a few
 * special questions.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

export function registerLore(router: Router, services: Services): void {
  const { loreGroups, loreEntries, loreFields, loreFieldSelectOptions, loreMatches, lorePassages, notes } =
    services;

  answerRecords(router, channels.loreGroups, loreGroups);
  // Entries are the one record set here with a `replyAfter` step, which ties their replies to the
  // update of the mentions.
  answerRecords(router, channels.loreEntries, loreEntries, { replyAfter: loreEntries.whenMentionsUpdated });
  answerData(router, channels.loreEntries.getOutline, (novelId) => loreEntries.outline(novelId));
  answerRecords(router, channels.loreFields, loreFields);
  router.answer(channels.loreFields.reorderOptions, ({ loreFieldId, optionIds }) =>
    loreFields.reorderOptions(loreFieldId, optionIds),
  );
  answerRecords(router, channels.loreFieldSelectOptions, loreFieldSelectOptions);

  // Both the parameters and the filter may be missing. `listAll` then receives `undefined` in
  // place of an entry's id.
  router.answer(channels.loreMatches.getList, (params) => loreMatches.listAll(params?.filter?.loreEntryId));
  answerData(router, channels.loreMatches.getPassages, (entryId) => lorePassages.read(entryId));
  answerData(router, channels.loreMatches.sync, (request) => loreMatches.sync(request));

  answerRecords(router, channels.notes, notes);
}
