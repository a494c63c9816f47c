import { part } from '../kit/parts';

/** Opens wherever a model is missing. */
export const ProvidersDialog = part(() => import('./LlmProvidersDialog'), 'LlmProvidersDialog');
