import { part } from '../kit/frame/lazy-parts';

/** The dialog for connections. Its code is not loaded with the first screen. */
export const ProvidersDialog = part(() => import('./LlmProvidersDialog'), 'LlmProvidersDialog');
