/*
 * Builds the program's services, connects them to record changes and opens their channels in two
 * steps. A few channels are answered at once, because the main window may open while the search
 * index is still being rebuilt. The rest follow when the index is complete and the leftovers of
 * earlier runs have been taken up. `buildServices` settles the order in which the services get
 * each other.
 */
import { type Desktop, programVersion } from '#host';
import * as channels from '#shared/channels/index';
import { watchRecords } from '../records/watch-records';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { setLanguageNames } from '../story/languages';
import { resumeSearches } from '../story/search/unfinished-searches';
import type { Broadcast } from './broadcast';
import { registerChannels } from './channels';
import { registerScripted } from './channels/scripted';
import { buildChat } from './chat';
import { buildChatTools } from './chat-tools';
import { broadcastModelChanges } from './model-change-events';
import { buildModels } from './models';
import { buildPrompts } from './prompts';
import type { Router } from './router';
import { StartupReindex } from './startup-reindex';
import { buildStory } from './story';
import { StoryChangeEvents } from './story-change-events';
import { buildTextChecks } from './text-checks';
import type { UnsentRequests } from './unsent-requests';
import type { ProgramWindows } from './windows';

/** The parts of the running program that its services need. */
export interface ProgramContext {
  db: Database;
  router: Router;
  desktop: Desktop;
  windows: ProgramWindows;
  broadcast: Broadcast;
  dataFolder: string;
  /** The start time of the program, in milliseconds. */
  startedAt: number;
  unsentRequests: UnsentRequests;
  isScripted: boolean;
  isQuitting: () => boolean;
  onWillQuit: (listener: () => void) => () => void;
  /** Opens the main window before all services are ready, for a start that takes long. */
  openMainWindowOnce: () => Promise<void>;
}

const log = logger.child('MAIN');

/** All services that the handlers of the channels use. */
export type Services = ReturnType<typeof buildServices>;

/** Builds every service and serves its channels. */
export async function composeServices(context: ProgramContext): Promise<void> {
  const { router, broadcast } = context;
  // Answered before anything is built, so a window that opens early can already ask for it.
  router.answer(channels.appInfo.getInfo, () => ({
    version: programVersion(),
    platform: process.platform,
    arch: process.arch,
  }));

  const services = buildServices(context);
  if (context.isScripted) registerScripted(router, context.db, services);
  const reindex = new StartupReindex(services.novelSearchIndex, broadcast);
  // Must come before the wait below: the page fetches the status and asks for a retry through
  // these channels.
  reindex.serve(router);
  // Nothing below runs until the index is complete. After a failed rebuild that takes a successful
  // retry.
  await reindex.waitUntilReady(context.openMainWindowOnce);

  const { entitySearchIndex, languages, novels, sceneRevisions, undoLog } = services;
  sceneRevisions.acceptOldTexts();
  // Not awaited, like the removals and the searches below, so none of them delays the channels.
  void undoLog.rows.outlines.noteOldHistories();
  void novels.finishRemovals();
  // Unlike the novels' index, this one does not hold up the start. If its rebuild fails, the start
  // goes on with a warning in the log.
  if (entitySearchIndex.isBackgroundRebuildRequired())
    entitySearchIndex
      .rebuildAllDocuments()
      .catch((error) => log.warn('Failed to rebuild entity search index in background', error));
  resumeSearches(context.db, services).catch((error) =>
    log.warn('A search is left for the next start', error),
  );
  setLanguageNames(languages.list({ perPage: 500 }).data);

  registerChannels(router, services);
  router.complete();
  // Comes last, so pages hear of the ready phase only after all channels are registered.
  reindex.markReady();
}

/**
 * The order follows the dependencies: the text checks need the story's ignored grammar, the tools
 * need the story, and the chat needs story, models and tools. `Services` is derived from the
 * returned object, so a service added there reaches the handlers with its type.
 */
function buildServices(context: ProgramContext) {
  const story = buildStory(context);
  const models = buildModels(context);
  const textChecks = buildTextChecks(context.db, story.ignoredGrammar, context);
  const tools = buildChatTools(context.db, story);
  const storyChangeEvents = new StoryChangeEvents({ ...context, ...textChecks });
  const chat = buildChat(context, { ...story, ...models, ...tools });
  // One watcher serves both receivers. It is set up after the chat, whose selection the model
  // events need.
  watchRecords(context.db.$client, (changes) => {
    storyChangeEvents.handleChanges(changes);
    broadcastModelChanges(changes, context.broadcast, chat.chatSelection);
  });
  return {
    ...story,
    ...buildPrompts(context, story.prompts, models.llm),
    ...models,
    ...chat,
    ...textChecks,
    ...tools,
    storyChangeEvents,
    broadcast: context.broadcast,
    desktop: context.desktop,
    windows: context.windows,
    isScripted: context.isScripted,
  };
}
