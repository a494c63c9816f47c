import { localStorageStore } from 'react-admin';

/** The page settings that the frame keeps for every window and the next start: language and theme among them. */
export const pageStore = localStorageStore();

forgetSearches();

/** The shelf would look empty to who comes back the day after a search. */
function forgetSearches() {
  for (const [key, value] of Object.entries(pageStore.listItems?.() ?? {}))
    if (key.endsWith('.listParams')) pageStore.setItem(key, { ...(value as object), filter: {} });
}
