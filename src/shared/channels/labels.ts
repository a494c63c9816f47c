import type { Label, LabelInput, LabelPatch } from '../records/labels';
import type { Language, LanguageInput, LanguagePatch } from '../records/languages';
import { area, askFor, type Done, records } from './define';

export const labels = area('labels', {
  ...records<Label, LabelInput, LabelPatch>(),
  reorder: askFor<{ orderedLabelIds: string[] }, Done>(),
});

export const languages = area('languages', {
  ...records<Language, LanguageInput, LanguagePatch>(),
  reorder: askFor<{ orderedLanguageIds: string[] }, Done>(),
});
