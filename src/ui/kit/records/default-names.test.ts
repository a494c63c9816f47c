/*
 * Checks that a default name is translated only for its own kind of record. "Untitled Act" changes
 * as the title of an act but stays on a chapter.
 */
import { expect, onTestFinished, test } from 'vitest';
import { texts } from '../../i18n';
import { type Nameable, shownTitle } from './default-names';

test.each<[Nameable, string, string]>([
  ['act', 'Untitled Act', 'Акт без назви'],
  ['act', 'Untitled Entry', 'Untitled Entry'],
  ['chapter', 'Untitled Act', 'Untitled Act'],
  ['chapter', 'Untitled Chapter', 'Розділ без назви'],
])('to a Ukrainian writer, the title of the %s "%s" is "%s"', async (kind, stored, shown) => {
  await texts.changeLocale('uk');
  onTestFinished(() => texts.changeLocale('en'));
  expect(shownTitle(kind, stored)).toBe(shown);
});
