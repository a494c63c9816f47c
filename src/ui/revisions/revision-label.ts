/*
 * Provides a hook whose result is a function, so one call can label many revisions in the current
 * language.
 */
import { useLocaleState } from 'react-admin';
import type { RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../i18n/use-texts';
import { formatDateTime } from './dates';

/** Labels a revision as in "Revision 12 - May 2, 2026, 2:03 PM". */
export function useRevisionLabel() {
  const translate = useTexts();
  const [locale] = useLocaleState();
  // A creation date that cannot be parsed is shown as it was stored.
  return ({ number, createdAt }: RevisionEntry) =>
    translate('novels.diffMock.controls.revisionOption', {
      number,
      date: formatDateTime(createdAt, locale) ?? createdAt,
    });
}
