import { setTimeout as wait } from 'node:timers/promises';
import * as channels from '#shared/channels/index';
import type { SceneTextCheckResult } from '#shared/records/textcheck';
import { logger } from '../storage/logging';
import { isTextCheckRunCancelledError } from '../textcheck/protocol';
import type { SpellcheckService } from '../textcheck/spellcheck-service';
import type { Broadcast } from './sending';

const log = logger.child('MAIN');

/** Changes that follow each other so closely lead to one re-check of their novel. */
const GATHERING_TIME = 200;

interface Collaborators {
  spellcheck: SpellcheckService;
  broadcast: Broadcast;
  isQuitting: () => boolean;
  /** Empties the caches of this process and of every worker. */
  resetTextCheckCaches: () => Promise<void>;
}

/** Re-checks what a change of the story may have made wrong or right. Nobody waits for it; the windows are told. */
export class TextRechecks {
  /** The newest wish to check each novel. */
  private readonly wishes = new Map<string, { isGathering: boolean }>();

  constructor(private readonly program: Collaborators) {}

  refreshSceneTextChecks = async (sceneId: string): Promise<void> => {
    if (this.program.isQuitting()) return;
    try {
      this.tell(await this.program.spellcheck.recheckScene(sceneId));
    } catch (error) {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to refresh spellcheck for scene', { sceneId, error });
    }
  };

  refreshNovelTextChecks = async (novelId: string | null | undefined): Promise<void> => {
    if (!novelId || this.program.isQuitting() || this.wishes.get(novelId)?.isGathering) return;
    const wish = { isGathering: true };
    this.wishes.set(novelId, wish);
    await wait(GATHERING_TIME, undefined, { ref: false });
    wish.isGathering = false;
    if (this.program.isQuitting()) return;
    try {
      const isObsolete = () => this.program.isQuitting() || this.wishes.get(novelId) !== wish;
      await this.program.spellcheck.recheckNovel(novelId, this.tell, isObsolete);
    } catch (error) {
      if (isTextCheckRunCancelledError(error)) return;
      log.warn('Failed to refresh spellcheck for novel', { novelId, error });
    } finally {
      if (this.wishes.get(novelId) === wish) this.wishes.delete(novelId);
    }
  };

  /** After the data of a language came or went: its novels were checked without it, or with it. */
  refreshNovelsUsing = (language: 'en' | 'uk'): void => {
    this.program.spellcheck.forgetDraft();
    for (const novelId of this.program.spellcheck.novelsUsing(language))
      void this.refreshNovelTextChecks(novelId);
  };

  resetTextCheckCaches = (): Promise<void> => this.program.resetTextCheckCaches();

  private tell = (result: SceneTextCheckResult) => {
    if (!this.program.isQuitting()) this.program.broadcast(channels.textCheck.onUpdated, result);
  };
}
