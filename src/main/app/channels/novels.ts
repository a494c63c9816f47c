/*
 * Connects the channels for novels, series, the sample novel, view positions and novel preferences
 * to their services. Novels and series share the five standard channels of `answerRecords`, and
 * the rest reply through `answerData`. Both the deletion of a novel and the sample import wait for
 * `finishRemovals`.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

export function registerNovels(router: Router, services: Services): void {
  const { novels, series, sampleNovel, novelViewPositions, novelPreferences } = services;

  // The hook holds back the replies to update and delete, but not those to create or the two
  // reads.
  answerRecords(router, channels.novels, novels, { replyAfter: novels.finishRemovals });
  answerRecords(router, channels.series, series);
  answerData(router, channels.sampleNovel.importOrOpen, async (request) => {
    // A sample novel that was just deleted may still have rows with the ids of the new copy.
    await novels.finishRemovals();
    return sampleNovel.importOrOpen(request);
  });

  answerData(router, channels.novelViewPositions.save, (position) => novelViewPositions.upsert(position));
  answerData(router, channels.novelViewPositions.get, (novelId) => novelViewPositions.getForNovel(novelId));

  answerData(router, channels.novelPreferences.get, (novelId) => novelPreferences.getForNovel(novelId));
  answerData(router, channels.novelPreferences.save, (input) => novelPreferences.upsert(input));
}
