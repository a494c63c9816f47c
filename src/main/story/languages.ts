import { eq, getTableColumns, sql } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult } from '#shared/records/common';
import { Language, LanguageInput, LanguagePatch } from '#shared/records/languages';
import { type ListRules, listPage, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { languagesTable, novelsTable } from '../storage/schema';

const listRules: ListRules = {
  table: languagesTable,
  sortable: ['id', 'name', 'position'],
  sort: { field: 'position', order: 'DESC' },
  perPage: 100,
};

const itsNovels = eq(novelsTable.language, languagesTable.id);
const novelCount = sql<number>`(select count(*) from ${novelsTable} where ${itsNovels})`;

/** The languages in which the writer's novels are written. */
export class LanguagesModel {
  constructor(private readonly db: Database) {}

  list(params: ListParams = {}): ListResult<Language> {
    return listPage(this.db, listRules, params, undefined, (page) =>
      this.db
        .select({ ...getTableColumns(languagesTable), novelCount })
        .from(languagesTable)
        .orderBy(page.orderBy)
        .limit(page.limit)
        .offset(page.offset)
        .all()
        .map(readLanguage),
    );
  }

  getOne(id: string): Language | null {
    const row = this.db.select().from(languagesTable).where(eq(languagesTable.id, id)).get();
    return row ? readLanguage(row) : null;
  }

  isInUse(id: string): boolean {
    const { language } = novelsTable;
    return this.db.select({ language }).from(novelsTable).where(eq(language, id)).get() !== undefined;
  }

  create(input: LanguageInput): Language {
    const values = LanguageInput.parse(input);
    return cacheName(Language.parse(this.db.insert(languagesTable).values(values).returning().get()));
  }

  update(id: string, patch: LanguagePatch): Language {
    const { name, position } = LanguagePatch.parse(patch);
    const stored = this.getOne(id);
    if (!stored) throw new GoneError('Language to update not found');
    const fields = { name: name ?? stored.name, position: position ?? stored.position };
    const changed = this.db.update(languagesTable).set(fields).where(eq(languagesTable.id, id)).returning();
    return cacheName(Language.parse(changed.get()));
  }

  remove(id: string): Language {
    const removed = this.db.delete(languagesTable).where(eq(languagesTable.id, id)).returning().get();
    if (!removed) throw new GoneError('Language to delete not found');
    removeLanguageName(id);
    return Language.parse(removed);
  }

  reorder(orderedIds: string[]): { success: true } {
    this.db.transaction((tx) => {
      orderedIds.forEach((id, position) => {
        tx.update(languagesTable).set({ position }).where(eq(languagesTable.id, id)).run();
      });
    });
    return { success: true };
  }
}

const readLanguage = (row: unknown) => readRow(Language, 'language', row);

function cacheName(language: Language): Language {
  putLanguageName(language);
  return language;
}

// The names of the languages for prompts, cached so that building a prompt does not read the table.

let names = new Map<string, string>();

type Named = Pick<Language, 'id' | 'name'>;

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
  return names.get(id) ?? '';
}
