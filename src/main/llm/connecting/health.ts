import { toError } from '#shared/errors';
import { logger } from '../../storage/logging';
import type { LlmProvidersModel } from '../connections';
import type { LlmProviderConnectionTester } from './connection-tester';

const log = logger.child('LLM_PROVIDERS_HEALTH');

const TIMES_MS = { initialDelay: 10_000, interval: 30 * 60_000 };

/** Tests all enabled connections in the background, so that their status and lists of models are up to date. */
export class LlmProviderHealthScheduler {
  private timer: NodeJS.Timeout | undefined;
  private isRunning = false;

  constructor(
    private readonly connections: Pick<LlmProvidersModel, 'list'>,
    private readonly tester: Pick<LlmProviderConnectionTester, 'testConnection'>,
  ) {}

  /** `startedAt` is the start time of the program. The first check waits until the first window is drawn. */
  start(startedAt: number) {
    const delay = Math.max(0, startedAt + TIMES_MS.initialDelay - Date.now());
    this.timer = setTimeout(() => {
      void this.runCycle('startup');
      this.timer = setInterval(() => this.runCycle('scheduled'), TIMES_MS.interval).unref();
    }, delay).unref();
  }

  stop() {
    clearTimeout(this.timer);
  }

  async runCycle(reason: 'startup' | 'scheduled'): Promise<void> {
    // The previous run may still wait for a locked keyring, which asks the writer for its password.
    if (this.isRunning)
      return log.info('Skipping LLM provider health check because a previous run is still active.', {
        reason,
      });
    this.isRunning = true;
    try {
      const connections = this.connections.list().filter(({ enabled }) => enabled);
      if (connections.length === 0)
        return log.debug('Skipping LLM provider health check; no enabled providers configured.', { reason });
      log.info('Starting LLM provider health check cycle.', { reason, providerCount: connections.length });
      for (const { id } of connections) await this.check(id);
    } catch (error) {
      log.warn('Failed to run LLM provider health check cycle.', { reason, error: toError(error).message });
    } finally {
      this.isRunning = false;
    }
  }

  private async check(connectionId: string) {
    try {
      await this.tester.testConnection(connectionId);
    } catch (error) {
      const { message } = toError(error);
      log.warn('LLM provider background health check failed.', { connectionId, error: message });
    }
  }
}
