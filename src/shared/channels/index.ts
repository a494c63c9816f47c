/** Every area that a page can reach, under the name of its bridge object. */

import type { PageArea } from './define';

export * from './ai';
export * from './chat';
export * from './labels';
export * from './last-words';
export * from './lore';
export * from './models';
export * from './novels';
export * from './prompts';
export * from './scripted';
export * from './search';
export * from './structure';
export * from './text-check';
export * from './undo';
export * from './windows';

/** The map itself: `import * as channels from '#shared/channels/index'`. */
export type Channels = typeof import('./index');
export type Bridge = { [Name in keyof Channels]: PageArea<Channels[Name]> };
