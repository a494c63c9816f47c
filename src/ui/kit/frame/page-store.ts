import { localStorageStore } from 'react-admin';

/** The settings that react-admin keeps for all windows and the next start, such as language and theme. */
export const pageStore = localStorageStore();

forgetSearches();

/** Removes the searches of the last run. Otherwise the list of novels could look empty at the start. */
function forgetSearches() {
  for (const [key, value] of Object.entries(pageStore.listItems?.() ?? {}))
    if (key.endsWith('.listParams')) pageStore.setItem(key, { ...(value as object), filter: {} });
}
