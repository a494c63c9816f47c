import { MockLlmService } from '../scripted/model';
import type { LlmProvidersModel } from './connections';
import type { LlmService } from './generation';
import type { ModelAvailabilityModel, ModelOverridesModel } from './stored-models';

export interface LlmServiceOptions {
  /** A run has shown whether its connection works, and the connection says so now. */
  onProviderRuntimeStatusChanged?: (change: { providerId: string; status: 'connected' | 'error' }) => void;
}

/** In a scripted run a model answers that needs no server. */
export function createLlmService(
  providersModel: LlmProvidersModel,
  _modelOverridesModel: ModelOverridesModel,
  _modelAvailabilityModel: ModelAvailabilityModel,
  _options: LlmServiceOptions = {},
): LlmService {
  if (process.env.E2E === '1') return new MockLlmService(providersModel);
  const notYet = new Error('No service is reached yet: only the scripted model writes.');
  return {
    generate: async (_messages, { onError }) => onError(notYet),
    estimateTokens: () => Promise.reject(notYet),
  };
}
