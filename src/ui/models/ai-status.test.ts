/*
 * Checks the state and the label of the indicator in one go. Each row gives jobs and connections,
 * runs them through indicatorState and indicatorLabel, and compares the result with the row's
 * title.
 */
import { expect, test } from 'vitest';
import { type IndicatedJob, indicatorLabel, indicatorState } from './ai-status';
import type { ProviderStatusEntry } from './provider-statuses';

const provider = (
  id: string,
  status: ProviderStatusEntry['status'],
  enabled = true,
): ProviderStatusEntry => ({
  id,
  status,
  enabled,
  providerKey: 'ollama',
  name: id,
  displayName: 'Ollama',
  lastTestedAt: null,
});
const job = (status: IndicatedJob['status'], providerConnectionId = 'study', errorKind?: string) => ({
  status,
  providerConnectionId,
  errorKind,
});
/**
 * Most rows pair this connection in error with the failed job below, which points to it by the id
 * 'study'.
 */
const broken = provider('study', 'error');
const unreachable = job('failed', 'study', 'provider_unreachable');

// In the first row, running and cancelling add up to 2, and the failure on the broken connection
// does not show because jobs are still active.
test.each<[string, IndicatedJob[], ProviderStatusEntry[]]>([
  [
    'busy {"running":2,"queued":1}',
    [job('running'), job('cancelling'), job('queued'), unreachable],
    [broken],
  ],
  ['providerUnavailable {"provider":"Ollama"}', [unreachable, unreachable], [broken]],
  ['providerError {"provider":"Ollama"}', [unreachable, job('failed', 'study', 'timeout')], [broken]],
  ['providerModelFailed {"provider":"Ollama"}', [job('failed', 'study', 'model_missing')], [broken]],
  [
    'blocked {"failed":3}',
    [unreachable, job('failed', 'attic'), job('failed', 'attic')],
    [broken, provider('attic', 'error')],
  ],
  ['idle', [unreachable], [provider('study', 'connected')]],
  ['notConnected', [], [provider('study', 'connected', false), provider('attic', 'disconnected')]],
  ['unavailable', [unreachable], []],
])('%s', (label, jobs, providers) => {
  // Returns the key without its prefix, followed by the values as JSON, so a row checks both.
  const say = (key: string, values?: object) =>
    [key.replace('ai.jobs.button.', ''), ...(values ? [JSON.stringify(values)] : [])].join(' ');
  expect(indicatorLabel(say, indicatorState(jobs, providers))).toBe(label);
});
