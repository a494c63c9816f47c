import * as channels from '#shared/channels/index';
import { same } from '../../records/patches';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

export function registerNovels(router: Router, services: Services): void {
  const { novels, series, sampleNovel, novelViewPositions, novelPreferences, spellcheck, rechecks } =
    services;

  answerRecords(router, channels.novels, novels, {
    // The sample novel can come back under the same id.
    deleted: (_, id) => spellcheck.invalidateLoreWordsCache(id),
  });
  answerRecords(router, channels.series, series);
  answerData(router, channels.sampleNovel.importOrOpen, (request) => sampleNovel.importOrOpen(request));

  answerData(router, channels.novelViewPositions.save, (position) => novelViewPositions.upsert(position));
  answerData(router, channels.novelViewPositions.get, (novelId) => novelViewPositions.getForNovel(novelId));

  answerData(router, channels.novelPreferences.get, (novelId) => novelPreferences.getForNovel(novelId));
  answerData(router, channels.novelPreferences.save, (input) => {
    const before = novelPreferences.getForNovel(input.novelId);
    const preferences = novelPreferences.upsert(input);
    // Only the check settings change what a check finds.
    if (!same(before?.spellcheckSettings, preferences.spellcheckSettings))
      rechecks.refreshNovelTextChecks(preferences.novelId);
    return preferences;
  });
}
