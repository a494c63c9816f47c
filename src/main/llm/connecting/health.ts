import { toError } from '#shared/errors';
import { logger } from '../../storage/logging';
import type { LlmProvidersModel } from '../connections';
import type { LlmProviderConnectionTester } from './tester';

const log = logger.child('LLM_PROVIDERS_HEALTH');

/** In milliseconds. */
const times = { initialDelay: 10_000, interval: 30 * 60_000 };

/** Keeps states and lists of models up to date without the writer's help. */
export class LlmProviderHealthScheduler {
  private readonly connections: Pick<LlmProvidersModel, 'list'>;
  private readonly tester: Pick<LlmProviderConnectionTester, 'testConnection'>;
  private timer: NodeJS.Timeout | undefined;
  private isRunning = false;

  constructor(
    connections: Pick<LlmProvidersModel, 'list'>,
    tester: Pick<LlmProviderConnectionTester, 'testConnection'>,
  ) {
    this.connections = connections;
    this.tester = tester;
  }

  /** `startedAt`: when the program started, in milliseconds. The first check leaves it time to draw its window. */
  start(startedAt: number) {
    if (this.timer) return;
    const delay = Math.max(0, startedAt + times.initialDelay - Date.now());
    this.timer = setTimeout(() => {
      void this.runCycle('startup');
      this.timer = setInterval(() => this.runCycle('scheduled'), times.interval).unref();
    }, delay).unref();
  }

  stop() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  async runCycle(reason: 'startup' | 'scheduled'): Promise<void> {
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
