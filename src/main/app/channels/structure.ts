/*
 * Connects the channels for the structure of a novel, for revisions and for the links of scenes to
 * their services. Acts, chapters and scenes share the five standard channels of `answerRecords`,
 * and each adds its own reordering. Scenes also use two of its hooks, one before a creation and
 * one after an update. Revisions have no update or deletion here, and links can only be created
 * and deleted.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

/** The content of every new scene. Its text is sent with the first save. */
const emptyDocument = { type: 'doc', content: [{ type: 'paragraph' }] };

export function registerStructure(router: Router, services: Services): void {
  const { acts, chapters, scenes, storyChangeEvents } = services;

  answerRecords(router, channels.acts, acts);
  answerData(router, channels.acts.getOutline, (novelId) => acts.outline(novelId));
  router.answer(channels.acts.reorder, ({ novelId, actOrder }) => acts.reorder(novelId, actOrder));

  answerRecords(router, channels.chapters, chapters);
  router.answer(channels.chapters.reorder, ({ actId, chapterOrder }) =>
    chapters.reorder(actId, chapterOrder),
  );
  router.answer(channels.chapters.move, (move) => chapters.move(move));

  answerRecords(router, channels.scenes, scenes, {
    // `content` comes after the spread, so it replaces whatever content the input carries. All new
    // scenes share the one `emptyDocument` object, so code that receives it must not change it in
    // place.
    prepare: (input) => ({ ...input, content: emptyDocument }),
    // The page that has saved a text need not load it again.
    onUpdated: (id) => storyChangeEvents.dropTextEvent(id),
  });
  answerData(router, channels.scenes.getTexts, (ids) => scenes.texts(ids));
  router.answer(channels.scenes.reorder, ({ chapterId, sceneOrder }) =>
    scenes.reorder(chapterId, sceneOrder),
  );
  router.answer(channels.scenes.move, (move) => scenes.move(move));
}

export function registerRevisions(router: Router, { sceneRevisions, novelRevisions }: Services): void {
  router.answer(channels.sceneRevisions.getList, (params) => sceneRevisions.list(params));
  answerData(router, channels.sceneRevisions.getOne, (id) => sceneRevisions.getOne(id));
  answerData(router, channels.sceneRevisions.getMany, (ids) => sceneRevisions.getMany(ids));
  answerData(router, channels.sceneRevisions.create, (input) => sceneRevisions.create(input));
  // Takes no payload, so the service itself must know which typed text to store.
  router.answer(channels.sceneRevisions.storeTyped, () => sceneRevisions.storeTyped());

  router.answer(channels.novelRevisions.getList, (params) => novelRevisions.list(params));
  // All fields except `novelId` end up in `reach`, so a field added to the request reaches
  // `history` without a change here.
  answerData(router, channels.novelRevisions.getHistory, ({ novelId, ...reach }) =>
    novelRevisions.history(novelId, reach),
  );
  answerData(router, channels.novelRevisions.getOne, (id) => novelRevisions.getOne(id));
  answerData(router, channels.novelRevisions.create, (input) => novelRevisions.create(input));
}

export function registerSceneLinks(router: Router, services: Services): void {
  const { scenesToLabels, scenesToLoreEntries } = services;
  answerData(router, channels.scenesToLabels.create, (link) => scenesToLabels.create(link));
  answerData(router, channels.scenesToLabels.delete, (id) => scenesToLabels.remove(id));
  answerData(router, channels.scenesToLoreEntries.create, (link) => scenesToLoreEntries.create(link));
  answerData(router, channels.scenesToLoreEntries.delete, (id) => scenesToLoreEntries.remove(id));
}
