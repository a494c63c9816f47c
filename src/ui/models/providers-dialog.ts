import { part } from '../kit/frame/lazy-parts';

/** The dialog for connections. It is loaded when it is first opened. */
export const ProvidersDialog = part(() => import('./LlmProvidersDialog'), 'LlmProvidersDialog');
