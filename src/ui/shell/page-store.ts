import { localStorageStore } from 'react-admin';

/** The page settings that the frame keeps for every window and the next start: language and theme among them. */
export const pageStore = localStorageStore();
