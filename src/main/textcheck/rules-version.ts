/**
 * Identifies the rules of the writing checks with their dictionaries. The build replaces this module by one with a hash
 * of all that a check loads (`scripts/build-config.js`).
 */
export const rulesVersion = 'not built';
