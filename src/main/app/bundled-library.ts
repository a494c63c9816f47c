import { join } from 'node:path';
import { programFolder } from '#host';
import { findPromptLibrary, loadPromptLibraryFiles } from '../prompts/library/files';

/** Loads the prompt library of this version. The build already reads the files, so that the program starts faster. */
export const readBundledLibrary = () =>
  loadPromptLibraryFiles(findPromptLibrary([join(programFolder(), 'resources'), process.cwd()]));
