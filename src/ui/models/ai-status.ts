/*
 * Reduces AI jobs and connections to one state, and that state to the label of an indicator.
 * indicatorState counts the jobs, links failed ones to connections in error and picks a name.
 * indicatorLabel takes this result and chooses a translation key with its values. Neither keeps
 * anything between calls.
 */
import type { ProviderStatusEntry } from './provider-statuses';

/** The parts of an AI job that the indicator needs. */
export interface IndicatedJob {
  status: 'queued' | 'running' | 'cancelling' | 'completed' | 'failed' | 'cancelled';
  providerConnectionId: string | null;
  errorKind?: string | null;
}

type Translate = (key: string, values?: object) => string;

/** Derives the state of the indicator. Running jobs come first, then errors, then whether a model is available. */
export function indicatorState(jobs: IndicatedJob[], providers: ProviderStatusEntry[]) {
  const running = jobs.filter(({ status }) => status === 'running' || status === 'cancelling').length;
  const queued = jobs.filter(({ status }) => status === 'queued').length;
  const failed = jobs.filter(({ status }) => status === 'failed');
  const failedOn = (id: string) => failed.filter(({ providerConnectionId }) => providerConnectionId === id);
  // The set lists a connection once, however many of its jobs failed. A failure drops out if its
  // connection is gone or no longer in error, as the empty array adds nothing to flatMap.
  const blocked = [...new Set(failed.map(({ providerConnectionId }) => providerConnectionId))].flatMap(
    (id) => providers.find((provider) => provider.id === id && provider.status === 'error') ?? [],
  );
  const blockedJobs = blocked.flatMap(({ id }) => failedOn(id));
  const isUsable = providers.some(({ enabled, status }) => enabled && status === 'connected');
  const name =
    running + queued > 0 ? 'busy' : blocked.length > 0 ? 'blocked' : isUsable ? 'idle' : 'unavailable';
  const isSetUp = providers.length > 0;
  return { name, isSetUp, running, queued, failed: failed.length, blocked, blockedJobs } as const;
}

export type IndicatorState = ReturnType<typeof indicatorState>;

export function indicatorLabel(translate: Translate, state: IndicatorState): string {
  const text = (name: string, values?: object) => translate(`ai.jobs.button.${name}`, values);
  const { name, isSetUp, running, queued, blocked, blockedJobs } = state;
  const [provider, ...others] = blocked;
  if (name === 'busy') return text('busy', { running, queued });
  // Connections exist here, but none is both enabled and connected. With no connections at all,
  // the label stays 'unavailable'.
  if (name === 'unavailable' && isSetUp) return text('notConnected');
  if (name !== 'blocked' || !provider) return text(name);
  if (others.length > 0) return text('blocked', { failed: blockedJobs.length });
  // A job without an error kind counts as '', which matches none of the kinds below. One such job,
  // or one 'timeout' among unreachable ones, therefore leads to 'providerError'.
  const allAre = (...kinds: string[]) =>
    blockedJobs.every(({ errorKind }) => kinds.includes(errorKind ?? ''));
  const reason = allAre('provider_unreachable')
    ? 'providerUnavailable'
    : allAre('model_missing', 'model_load_failed')
      ? 'providerModelFailed'
      : 'providerError';
  return text(reason, { provider: provider.displayName });
}
