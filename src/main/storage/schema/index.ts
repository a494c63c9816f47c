import * as chat from './chat';
import * as checks from './checks';
import { generateUniqueString } from './columns';
import * as history from './history';
import * as lore from './lore';
import * as models from './models';
import * as prompts from './prompts';
import * as relations from './relations';
import * as search from './search';
import * as story from './story';

export * from './chat';
export * from './checks';
export { generateUniqueString } from './columns';
export * from './history';
export * from './lore';
export * from './models';
export * from './prompts';
export * from './relations';
export * from './search';
export * from './story';

/** All tables and relations by name, for the query builder. */
export const databaseSchema = {
  ...story,
  ...lore,
  ...history,
  ...prompts,
  ...models,
  ...chat,
  ...search,
  ...checks,
  ...relations,
  generateUniqueString,
};
