import * as channels from '#shared/channels/index';
import type { LlmProvidersChangedEvent } from '#shared/records/events';
import { logger } from '../storage/logging';
import type { Broadcast } from './sending';

const log = logger.child('LLM_PROVIDERS');

/** Tells the windows, and whoever in the program has chosen a model, that connections or models are not what they were. */
export class ModelNews {
  private readonly broadcast: Broadcast;
  private readonly followers: (() => unknown)[] = [];

  constructor(broadcast: Broadcast) {
    this.broadcast = broadcast;
  }

  /** `check` looks whether a choice that was made still holds. */
  follow(check: () => unknown) {
    this.followers.push(check);
  }

  tell(reason: LlmProvidersChangedEvent['reason'], providerId?: string) {
    this.broadcast(channels.llmProviders.onChange, { reason, providerId });
  }

  /** Ends when every choice has been looked at. */
  async tellAndCheck(reason: LlmProvidersChangedEvent['reason'], providerId?: string): Promise<void> {
    this.tell(reason, providerId);
    for (const check of this.followers) {
      try {
        await check();
      } catch (error) {
        log.warn('Failed to revalidate after a change of models.', { reason, providerId, error });
      }
    }
  }
}
