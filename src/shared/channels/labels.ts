/*
 * Declares the stored labels and languages, both with the usual record requests and a reorder that
 * is a write, so its handler answers synchronously.
 */
import type { Label, LabelInput, LabelPatch } from '../records/labels';
import type { Language, LanguageInput, LanguagePatch } from '../records/languages';
import { area, type Done, records, write } from './define';

export const labels = area('labels', {
  ...records<Label, LabelInput, LabelPatch>(),
  reorder: write<{ orderedLabelIds: string[] }, Done>(),
});

export const languages = area('languages', {
  ...records<Language, LanguageInput, LanguagePatch>(),
  reorder: write<{ orderedLanguageIds: string[] }, Done>(),
});
