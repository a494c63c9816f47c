/** All areas of the bridge. Each export is a global object in the pages. */

import type { PageArea } from './define';

export * from './ai';
export * from './chat';
export * from './labels';
export * from './lore';
export * from './models';
export * from './novels';
export * from './prompts';
export * from './scripted';
export * from './search';
export * from './structure';
export * from './text-check';
export * from './undo';
export * from './unsent-requests';
export * from './windows';

/** All areas as one object: `import * as channels from '#shared/channels/index'`. */
type Channels = typeof import('./index');
export type Bridge = { [Name in keyof Channels]: PageArea<Channels[Name]> };
