import { eq, is } from 'drizzle-orm';
import { getTableConfig, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { describe, expect, it } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { databaseSchema, loreEntriesTable, seriesTable } from './index';

const tables = Object.values(databaseSchema).filter((value) => is(value, SQLiteTable));

/** Sorts by name: a column that was added by a migration is always the last of its table. */
const inOrder = <Column extends { name: string }>(columns: Column[]) =>
  columns.sort((one, other) => one.name.localeCompare(other.name));

describe('the migrated database', () => {
  const { db, sqlite } = createTestDatabase();

  it('has the columns, keys and references that the program declares', () => {
    const declared = tables.map((table) => {
      const { name, columns, foreignKeys, primaryKeys, uniqueConstraints } = getTableConfig(table);
      // Columns of a composite key do not have column.primary set, so their names are collected
      // here; unfinished_searches gives novel_id and cause.
      const composite = primaryKeys.flatMap((key) => key.columns.map((column) => column.name));
      // An integer primary key is expected with notnull 0: its type and flag join to
      // 'integertrue', the comparison is false, and Number makes that 0. A text key gives
      // 'texttrue' and stays 1.
      return {
        name,
        columns: inOrder(
          columns.map((column) => ({
            name: column.name,
            type: column.getSQLType(),
            notnull: Number(column.notNull && column.getSQLType() + column.primary !== 'integertrue'),
            key: column.primary || composite.includes(column.name),
            hasDefault: column.default !== undefined,
          })),
        ),
        references: foreignKeys
          .map((key) => {
            const { columns, foreignTable, foreignColumns } = key.reference();
            const target = `${getTableConfig(foreignTable).name}.${foreignColumns[0]!.name}`;
            // SQLite reports a key without a delete rule as NO ACTION, so a missing rule gets the
            // same words, as in series_id → series.id NO ACTION.
            return `${columns[0]!.name} → ${target} ${(key.onDelete ?? 'no action').toUpperCase()}`;
          })
          .sort(),
        unique: [
          ...uniqueConstraints.map((constraint) => constraint.columns.map((column) => column.name).join()),
          ...columns.filter((column) => column.isUnique).map((column) => column.name),
        ].sort(),
      };
    });

    const rows = <Row>(statement: string) => sqlite.prepare(statement).all() as Row[];
    // Origin 'u' keeps the indexes of UNIQUE constraints and leaves out those of primary keys and
    // CREATE INDEX. A constraint over two columns becomes one string, such as scene_id,scope.
    const stored = declared.map(({ name }) => ({
      name,
      columns: inOrder(
        rows<{ name: string; type: string; notnull: number; pk: number; dflt_value: string | null }>(
          `SELECT * FROM pragma_table_info('${name}')`,
        ).map((column) => ({
          name: column.name,
          type: column.type.toLowerCase(),
          notnull: column.notnull,
          key: column.pk > 0,
          hasDefault: column.dflt_value !== null,
        })),
      ),
      references: rows<{ from: string; table: string; to: string; on_delete: string }>(
        `SELECT * FROM pragma_foreign_key_list('${name}')`,
      )
        .map((key) => `${key.from} → ${key.table}.${key.to} ${key.on_delete}`)
        .sort(),
      unique: rows<{ name: string }>(`SELECT name FROM pragma_index_list('${name}') WHERE origin = 'u'`)
        .map((index) =>
          rows<{ name: string }>(`SELECT name FROM pragma_index_info('${index.name}')`)
            .map((column) => column.name)
            .join(),
        )
        .sort(),
    }));

    // The stored list is built from the declared names, so a table missing from the schema object
    // would be missing on both sides and still compare equal. The count catches that and has to
    // change with each added or removed table.
    expect(declared).toHaveLength(51);
    expect(stored).toEqual(declared);
  });

  it('finds every referencing row through an index', () => {
    const scanning = tables.flatMap((table) => {
      const { name, foreignKeys } = getTableConfig(table);
      return foreignKeys
        .map((key) => key.reference().columns[0]!.name)
        .filter((column) => {
          // The query is only explained, not run, so 'x' merely fills the placeholder. A column
          // that comes second in a composite key needs an index of its own: the key of
          // novels_to_labels begins with novel_id and does not serve label_id.
          const [plan] = sqlite
            .prepare(`EXPLAIN QUERY PLAN SELECT 1 FROM ${name} WHERE ${column} = ?`)
            .all('x') as { detail: string }[];
          // SEARCH means that SQLite seeks the rows; a SCAN would go through the whole table or
          // index whenever a parent row is deleted.
          return !plan!.detail.startsWith('SEARCH');
        })
        .map((column) => `${name}.${column}`);
    });
    expect(scanning).toEqual([]);
  });

  it('answers every declared relation', () => {
    const queries = db.query as unknown as Record<string, { findMany(options: object): { sync(): unknown } }>;
    const relationChecks = Object.entries(db._.schema!).flatMap(([table, { relations }]) =>
      Object.keys(relations).map((relation) => {
        // The tables are still empty here. What matters is that Drizzle throws if it cannot
        // resolve the relation.
        expect(queries[table]!.findMany({ with: { [relation]: true } }).sync()).toEqual([]);
        return relation;
      }),
    );
    expect(relationChecks.length).toBeGreaterThan(47);
  });

  it('reads damaged lists as empty ones', () => {
    const cases: [string, string[]][] = [
      ['["a"]', ['a']],
      ['{}', []],
      ['undefined', []],
      [' ', []],
      ['["a', []],
    ];
    for (const [stored, tags] of cases) {
      // Raw SQL bypasses the column's encoding, and OR REPLACE drops the row of the previous case,
      // so aliases and aiVisibility come from their defaults each time.
      sqlite.prepare("INSERT OR REPLACE INTO lore_entries (id, tags) VALUES ('e', ?)").run(stored);
      expect(db.select().from(loreEntriesTable).where(eq(loreEntriesTable.id, 'e')).get()).toMatchObject({
        tags,
        aliases: [],
        aiVisibility: 'visible',
      });
    }
  });

  it('gives an id where an insert names none', () => {
    const insert = (id?: string) => db.insert(seriesTable).values({ id, title: 'S' }).returning().get();
    const [first, second] = [insert(), insert()];
    expect(first.id).toBeTruthy();
    expect(first.id).not.toBe(second.id);
    expect(insert('mine').id).toBe('mine');
  });

  it('keeps the full-text table in step with its documents, cascades included', () => {
    const found = (word: string) =>
      sqlite
        .prepare('SELECT rowid FROM entity_search_documents_fts WHERE entity_search_documents_fts MATCH ?')
        .all(word).length;
    sqlite.exec(`
      INSERT INTO novels (id, title, tense, language) VALUES ('n', 'N', 'past', 'en');
      INSERT INTO entity_search_documents (document_key, kind, scope, entity_id, novel_id, text, content_hash)
      VALUES ('k', 'note', 'note.title', 'x', 'n', 'a grey heron', 'h');
    `);
    expect(found('heron')).toBe(1);
    sqlite.exec(`UPDATE entity_search_documents SET text = 'a red fox'`);
    expect([found('heron'), found('fox')]).toEqual([0, 1]);
    // Only the novel is deleted directly. Its document goes through the cascade, which fires the
    // delete trigger and needs foreign keys to be enforced on this connection.
    sqlite.exec(`DELETE FROM novels`);
    expect(found('fox')).toBe(0);
  });
});
