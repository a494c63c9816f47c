import { join } from 'node:path';
import { programFolder } from '#host';
import { findPromptLibrary, loadPromptLibraryFiles } from '../prompts/library/files';

/** The library that this version ships. The build reads its files, so that a start need not. */
export const readBundledLibrary = () =>
  loadPromptLibraryFiles(findPromptLibrary([join(programFolder(), 'resources'), process.cwd()]));
