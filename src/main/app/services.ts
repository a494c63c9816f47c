import type Sqlite from 'better-sqlite3';
import { type Desktop, programVersion } from '#host';
import * as channels from '#shared/channels/index';
import { watchRecords, writeCounter } from '../records/record-changes';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { setLanguageNames } from '../story/languages';
import { takeUpSearches } from '../story/search/unfinished-searches';
import { registerChannels } from './channels';
import { registerScripted } from './channels/scripted';
import { buildChat } from './chat';
import { buildChatTools } from './chat-tools';
import { tellModelNews } from './model-news';
import { buildModels } from './models';
import { buildPrompts } from './prompts';
import type { Router } from './router';
import { SearchGate } from './search-gate';
import type { Broadcast } from './sending';
import { buildStory } from './story';
import { StoryNews } from './story-news';
import { buildTextChecks } from './text-checks';
import type { ProgramWindows } from './windows';

/** The parts of the running program that its services are built on. */
export interface Ground {
  db: Database;
  sqlite: Sqlite.Database;
  router: Router;
  desktop: Desktop;
  windows: ProgramWindows;
  broadcast: Broadcast;
  dataFolder: string;
  /** When the program started, in milliseconds. */
  startedAt: number;
  isScripted: boolean;
  isQuitting: () => boolean;
  onWillQuit: (listener: () => void) => () => void;
  /** Opens the main window before everything stands, for a start that takes long. */
  openMainWindowOnce: () => Promise<void>;
}

const log = logger.child('MAIN');

/** All that the channels' handlers call. */
export type Services = ReturnType<typeof buildServices>;

/** Builds every service and serves its channels. */
export async function composeServices(ground: Ground): Promise<void> {
  const { router, broadcast } = ground;
  router.answer(channels.appInfo.getInfo, () => ({
    version: programVersion(),
    platform: process.platform,
    arch: process.arch,
  }));

  const services = buildServices(ground);
  if (ground.isScripted) registerScripted(router, ground.db, services);
  const gate = new SearchGate(services.novelSearchIndex, broadcast);
  gate.serve(router);
  await gate.pass(ground.openMainWindowOnce);

  const { entitySearchIndex, languages, novels } = services;
  void novels.finishRemovals();
  if (entitySearchIndex.isBackgroundRebuildRequired())
    entitySearchIndex
      .rebuildAllDocuments()
      .catch((error) => log.warn('Failed to rebuild entity search index in background', error));
  takeUpSearches(ground.db, services).catch((error) =>
    log.warn('A search is left for the next start', error),
  );
  setLanguageNames((await languages.list({ page: 1, perPage: 1000 })).data);

  registerChannels(router, services);
  gate.open();
}

function buildServices(ground: Ground) {
  const story = buildStory(ground);
  const models = buildModels(ground);
  const textChecks = buildTextChecks(ground.db, story.ignoredGrammar, ground);
  const tools = buildChatTools(ground.db, story);
  const storyNews = new StoryNews({ ...ground, ...textChecks });
  const chat = buildChat(ground, { ...story, ...models, ...tools });
  watchRecords(ground.sqlite, (changes) => {
    storyNews.hear(changes);
    tellModelNews(changes, ground.broadcast, chat.chatSelection);
  });
  return {
    ...story,
    ...buildPrompts(ground.db, story.prompts, models.llm),
    ...models,
    ...chat,
    ...textChecks,
    ...tools,
    storyNews,
    countWrites: writeCounter(ground.sqlite),
    broadcast: ground.broadcast,
    desktop: ground.desktop,
    windows: ground.windows,
    isScripted: ground.isScripted,
  };
}
