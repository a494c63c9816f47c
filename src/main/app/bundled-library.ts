import { join } from 'node:path';
import { programFolder } from '#host';
import { findPromptLibrary, loadPromptLibraryFiles } from '../prompts/library/files';

/**
 * Loads the prompt library of this version. Reading its many files would slow down each start, so the build
 * (`scripts/build-config.js`) replaces this function by one that contains the result.
 */
export const readBundledLibrary = () =>
  loadPromptLibraryFiles(findPromptLibrary([join(programFolder(), 'resources'), process.cwd()]));
