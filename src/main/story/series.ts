/*
 * Reads and writes the series records in the database. Input passes its schema before it is
 * written, and rows pass the `Series` schema before they are returned. A missing id gives null
 * when reading, but a `GoneError` when updating or deleting.
 */
import { asc, eq } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListResult } from '#shared/records/common';
import { Series, SeriesInput, SeriesPatch } from '#shared/records/series';
import type { Database } from '../storage/database';
import { seriesTable } from '../storage/schema';

export class SeriesModel {
  constructor(private readonly db: Database) {}

  /** Lists all series, without pages. */
  list(): ListResult<Series> {
    const rows = this.db.select().from(seriesTable).orderBy(asc(seriesTable.title)).all();
    // The total is the number of rows read, since the query has no limit.
    return { data: rows.map((row) => Series.parse(row)), total: rows.length };
  }

  getOne(id: string): Series | null {
    const row = this.db.select().from(seriesTable).where(eq(seriesTable.id, id)).get();
    return row ? Series.parse(row) : null;
  }

  create(payload: SeriesInput): Series {
    const values = SeriesInput.parse(payload);
    return Series.parse(this.db.insert(seriesTable).values(values).returning().get());
  }

  update(id: string, payload: SeriesPatch): Series {
    // `updatedAt` comes after the patch, so a value from the caller cannot replace it.
    const values = { ...SeriesPatch.parse(payload), updatedAt: new Date().toISOString() };
    const row = this.db.update(seriesTable).set(values).where(eq(seriesTable.id, id)).returning().get();
    if (!row) throw new GoneError('Series to update not found');
    return Series.parse(row);
  }

  /** The database refuses this while a novel or lore belongs to the series. */
  remove(id: string): Series {
    // `returning` hands back the deleted row, so one statement both deletes it and shows whether
    // it existed.
    const row = this.db.delete(seriesTable).where(eq(seriesTable.id, id)).returning().get();
    if (!row) throw new GoneError('Series to delete not found');
    return Series.parse(row);
  }
}
