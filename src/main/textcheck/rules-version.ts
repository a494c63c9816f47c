/**
 * Identifies the rules of the writing checks with their dictionaries. In the built program it is a hash of all that a
 * check loads (`scripts/build-config.js`).
 */
export const rulesVersion = 'RULES_VERSION_OF_THE_BUILD';
