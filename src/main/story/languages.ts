/*
 * Manages the table of languages and a cache of their names in memory. Creating, renaming and
 * removing a language update the table first and then the cache, so that both agree. The cache is
 * shared by the whole module and starts empty, so it has to be filled once with the stored
 * languages before names are looked up.
 */
import { and, eq } from 'drizzle-orm';
import { Language, LanguageInput, LanguagePatch } from '#shared/records/languages';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { languagesTable, novelsTable } from '../storage/schema';
import { isShownNovel } from './novels';

type LanguageRow = typeof languagesTable.$inferSelect;

/** The languages in which the writer's novels are written. */
export class LanguagesModel extends RecordModel<Language, LanguageRow> {
  constructor(db: Database) {
    super(db, {
      table: languagesTable,
      schema: Language,
      name: 'language',
      sortable: ['id', 'name', 'position'],
      sort: { field: 'position', order: 'DESC' },
      perPage: 100,
    });
  }

  /**
   * Reads the languages of all shown novels once and counts them in memory, instead of running a
   * query for each language.
   */
  protected override readAll(rows: LanguageRow[]): Language[] {
    const novels = this.db
      .select({ language: novelsTable.language })
      .from(novelsTable)
      .where(isShownNovel)
      .all();
    const countOf = (id: string) => novels.filter(({ language }) => language === id).length;
    return super.readAll(rows).map((language) => ({ ...language, novelCount: countOf(language.id) }));
  }

  /**
   * Uses the same condition as the count, so a novel that is not shown does not keep its language
   * in use.
   */
  isInUse(id: string): boolean {
    const { language } = novelsTable;
    const users = this.db
      .select({ language })
      .from(novelsTable)
      .where(and(eq(language, id), isShownNovel));
    return users.get() !== undefined;
  }

  create(input: LanguageInput): Language {
    const values = LanguageInput.parse(input);
    return cacheName(Language.parse(this.db.insert(languagesTable).values(values).returning().get()));
  }

  update(id: string, patch: LanguagePatch): Language {
    const { name, position } = LanguagePatch.parse(patch);
    const stored = this.require(id, 'update');
    // Missing fields are filled with the stored values, so even an empty patch gives the update
    // something to set.
    const fields = { name: name ?? stored.name, position: position ?? stored.position };
    const changed = this.db.update(languagesTable).set(fields).where(eq(languagesTable.id, id)).returning();
    return cacheName(Language.parse(changed.get()));
  }

  remove(id: string): Language {
    const removed = this.db.delete(languagesTable).where(eq(languagesTable.id, id)).returning().get();
    if (!removed) throw this.goneError('delete');
    // Runs only after a row was really deleted; an unknown id has thrown before.
    removeLanguageName(id);
    return Language.parse(removed);
  }

  reorder(orderedIds: string[]): { success: true } {
    this.db.transaction(() => {
      // Only the given languages are numbered, from 0. The others keep their positions and may end
      // up with equal ones.
      orderedIds.forEach((id, position) => {
        this.db.update(languagesTable).set({ position }).where(eq(languagesTable.id, id)).run();
      });
    });
    return { success: true };
  }
}

function cacheName(language: Language): Language {
  putLanguageName(language);
  return language;
}

// The names of the languages for prompts, cached so that building a prompt does not read the table.

let names = new Map<string, string>();

type Named = Pick<Language, 'id' | 'name'>;

/**
 * Starts a new map, so names that are not in the list are forgotten.
 */
export function setLanguageNames(languages: readonly Named[]): void {
  names = new Map(languages.map(({ id, name }) => [id, name]));
}

export function putLanguageName({ id, name }: Named): void {
  names.set(id, name);
}

function removeLanguageName(id: string): void {
  names.delete(id);
}

export function getLanguageName(id: string): string {
  // An unknown or removed language gives an empty text, not an error.
  return names.get(id) ?? '';
}
