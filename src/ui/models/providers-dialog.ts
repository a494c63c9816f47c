import { part } from '../kit/parts';

/** The dialog for connections. It is loaded when it is first opened. */
export const ProvidersDialog = part(() => import('./LlmProvidersDialog'), 'LlmProvidersDialog');
