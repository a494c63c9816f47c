import { setTimeout as wait } from 'node:timers/promises';
import * as channels from '#shared/channels/index';
import type { SceneTextCheckResult } from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import { isTextCheckRunCancelledError } from '../textcheck/protocol';
import type { SpellcheckService } from '../textcheck/spellcheck-service';
import type { Broadcast } from './broadcast';

const log = logger.child('MAIN');

/** Changes within this time, in milliseconds, lead to only one check of their novel. */
const DEBOUNCE_MS = 200;

interface Collaborators {
  spellcheck: SpellcheckService;
  broadcast: Broadcast;
  isQuitting: () => boolean;
}

/** Checks texts again after changes in the story, and sends the results to all windows. */
export class TextRechecks {
  /** The newest request to check each novel. */
  private readonly requests = new Map<string, { isDebouncing: boolean }>();

  constructor(private readonly program: Collaborators) {}

  refreshSceneTextChecks = async (sceneId: string): Promise<void> => {
    if (this.program.isQuitting()) return;
    try {
      this.broadcastResult(await this.program.spellcheck.recheckScene(sceneId));
    } catch (error) {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to refresh spellcheck for scene', { sceneId, error });
    }
  };

  refreshNovelTextChecks = async (novelId: string | null | undefined): Promise<void> => {
    if (!novelId || this.program.isQuitting() || this.requests.get(novelId)?.isDebouncing) return;
    const request = { isDebouncing: true };
    this.requests.set(novelId, request);
    await wait(DEBOUNCE_MS, undefined, { ref: false });
    request.isDebouncing = false;
    if (this.program.isQuitting()) return;
    try {
      const isObsolete = () => this.program.isQuitting() || this.requests.get(novelId) !== request;
      await this.program.spellcheck.recheckNovel(novelId, this.broadcastResult, isObsolete);
    } catch (error) {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to refresh spellcheck for novel', { novelId, error });
    } finally {
      if (this.requests.get(novelId) === request) this.requests.delete(novelId);
    }
  };

  /** Checks novels again after the data of their language was installed or removed. */
  refreshNovelsUsing = (language: 'en' | 'uk'): void => {
    for (const novelId of this.program.spellcheck.novelsUsing(language))
      void this.refreshNovelTextChecks(novelId);
  };

  private broadcastResult = (result: SceneTextCheckResult) => {
    if (!this.program.isQuitting()) this.program.broadcast(channels.textCheck.onUpdated, result);
  };
}
