/*
 * Derives the default language rows from the spell-check locales and inserts them only into an
 * empty table, so that an existing list is never added to.
 */
import { count } from 'drizzle-orm';
import type { Language } from '#shared/records/languages';
import { SPELLCHECK_LOCALES } from '#shared/textcheck/locales';
import type { Database } from '../database';
import { languagesTable } from '../schema';

/**
 * Positions are counted after the filter, so they run from 0 without gaps.
 */
export const DEFAULT_LANGUAGE_ROWS: Language[] = SPELLCHECK_LOCALES.filter(
  ({ enabledInUi }) => enabledInUi,
).map(({ id, name }, position) => ({ id, name, position }));

/** Adds the default languages if there are none. */
export function seedDefaultLanguages(db: Database): void {
  if (db.select({ rows: count() }).from(languagesTable).get()?.rows) return;
  db.insert(languagesTable).values(DEFAULT_LANGUAGE_ROWS).run();
}
