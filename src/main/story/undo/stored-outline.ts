import type { StructureMode } from '#shared/records/novels';
import { groupBy } from '../../records/collections';
import type { Database } from '../../storage/database';
import { type Outline, type OutlineChange, shownLevels, type WholeOutline } from './outline';
import { parentColumns, pick, type RowChange, type Values } from './row-changes';

const levels = ['acts', 'chapters', 'scenes'];
const headingColumns = ['title', 'numerate'];

/** An act, a chapter or a scene. */
interface Row {
  level: string;
  parent: string;
  state: string;
  position: number;
  /** The title of an act or a chapter, and whether it is numbered. */
  heading?: Record<string, unknown>;
}

/** The present outline of a novel, in three forms that change together. */
export interface Present {
  /** The rows in the database. */
  stored: StoredOutline;
  /** The part that the writer sees. */
  outline: Outline;
  /** All that the steps have made, also the hidden acts, chapters and scenes. */
  whole: WholeOutline;
}

/** The acts, chapters and scenes of a novel as they are in the database, also the hidden ones. */
export class StoredOutline {
  private mode: StructureMode;
  private rows = new Map<string, Row>();
  /** The visible acts in the novel, chapters in each act and scenes in each chapter. */
  private contents: Map<string, string[]>;

  constructor(
    private readonly sqlite: Database['$client'],
    private readonly novelId: string,
  ) {
    const mode = sqlite.prepare('select structure_mode from novels where id = ?').pluck().get(novelId);
    this.mode = mode as StructureMode;
    const parents = [
      '?',
      'select id from acts where novel_id = ?',
      'select chapters.id from acts join chapters on act_id = acts.id where novel_id = ?',
    ];
    for (const [at, level] of levels.entries()) {
      const parentColumn = parentColumns[level];
      const heading = level === 'scenes' ? '' : ", json_object('title', title, 'numerate', numerate)";
      // A thousand scenes are read faster as one text.
      const all = sqlite.prepare(
        `select json_group_array(
          json_array(id, ${parentColumn}, state, position ${heading}) order by position, created_at, id
        ) from ${level} where ${parentColumn} in (${parents[at]})`,
      );
      for (const [id, parent, state, position, heading] of JSON.parse(all.pluck().get(novelId) as string))
        this.rows.set(id, { level, parent, state, position, heading });
    }
    const byParent = groupBy([...this.rows.keys()], (id) => this.rows.get(id)!.parent);
    this.contents = new Map([...byParent].map(([parent, ids]) => [parent, this.visible(ids, parent)]));
  }

  copy(): StoredOutline {
    const own = { rows: new Map(this.rows), contents: new Map(this.contents) };
    return Object.assign(Object.create(StoredOutline.prototype), this, own);
  }

  /** The part that the writer sees. Where the structure mode shows no acts or chapters, the first one contains all that is in the others. */
  show(): Outline {
    const { novelId, mode } = this;
    const contents: Outline['contents'] = {};
    const headings: Outline['headings'] = {};
    const inside = (id: string) => this.contents.get(id) ?? [];
    const add = (parent: string, ids: string[], depth: number) => {
      const shown = depth > 3 - shownLevels[mode] ? ids : ids.slice(0, 1);
      contents[parent] = shown;
      for (const id of depth < 3 ? shown : []) {
        headings[id] = this.rows.get(id)!.heading!;
        add(id, shown.length < ids.length ? ids.flatMap(inside) : inside(id), depth + 1);
      }
    };
    add(novelId, inside(novelId), 1);
    return { novelId, mode, contents, headings };
  }

  /** Makes the changes that were made in the database here too. */
  apply(changes: RowChange[]): this {
    const ids: string[] = [];
    const parents = new Set<string>();
    for (const { table, key, after } of changes) {
      if (table === 'novels') this.mode = after!.structure_mode as StructureMode;
      if (!levels.includes(table)) continue;
      const [id] = JSON.parse(key) as [string];
      const old = this.rows.get(id);
      const read = (name: string, before: unknown) =>
        (after && name in after ? after[name] : before) as never;
      const parent: string = read(parentColumns[table]!, old?.parent);
      const [state, position] = [read('state', old?.state), read('position', old?.position)];
      const named = headingColumns.filter((name) => after && name in after);
      const heading = named.length ? { ...old?.heading, ...pick(after!, named) } : old?.heading;
      if (after) this.rows.set(id, { level: table, parent, state, position, heading });
      else this.rows.delete(id);
      ids.push(id);
      for (const one of [old?.parent, parent]) if (one) parents.add(one);
    }
    // Only these lists are made anew. What returns to a place that another one has taken comes first.
    for (const parent of parents)
      this.contents.set(
        parent,
        this.visible([...new Set([...ids, ...(this.contents.get(parent) ?? [])])], parent),
      );
    return this;
  }

  /** All that the rows of a step have made, named or deleted, also where the writer did not see it. New things are the last in their parent. */
  changesOf(rows: RowChange[], whole: WholeOutline): OutlineChange[] {
    // Rows can also tell that what was hidden before is now hidden in another way. So a change of structure mode deletes nothing, and
    // what is hidden with its chapter was only made by a step that deletes nothing.
    const changesMode = rows.some(({ table }) => table === 'novels');
    const deletes = rows.some(({ after }) => after?.state === 'deleted');
    const madeStates = ['active', 'archived', ...(deletes ? [] : ['chapter_deleted', 'act_deleted'])];
    return rows.flatMap(({ table, key, before, after }): OutlineChange[] => {
      if (!after || !levels.includes(table)) return [];
      const [id] = JSON.parse(key) as [string];
      const { parent, state, heading } = this.rows.get(id)!;
      if (after.state === 'deleted' && !changesMode) return [{ id, isHidden: true }];
      const isMade = madeStates.includes(state) && (!before || before.state === 'deleted');
      if (!isMade) return 'title' in after || 'numerate' in after ? [{ id, heading }] : [];
      // The undo of a structure mode has moved it out of a chapter that only this mode shows.
      const first = before?.[parentColumns[table]!] as string;
      const place = whole.placeAtEnd(id, this.rows.get(first)?.state === 'archived' ? first : parent);
      // A change of structure mode hides what it archives. Any other step has made it for a mode that is undone now.
      return [{ id, heading, isHidden: changesMode && state === 'archived', place }];
    });
  }

  /** Which of these acts, chapters or scenes are visible in a parent, in their order. */
  private visible(ids: string[], parent: string): string[] {
    const rowOf = (id: string) => this.rows.get(id)!;
    return ids
      .filter((id) => this.rows.has(id) && rowOf(id).state === 'active' && rowOf(id).parent === parent)
      .sort((one, other) => rowOf(one).position - rowOf(other).position);
  }

  /** Writes the rows into the database that differ from what the steps have made. */
  write(whole: WholeOutline): void {
    const { contents, headings } = whole.show();
    const places = new Map(
      Object.entries(contents).flatMap(([parent, ids]) =>
        ids.map((id, at) => [id, { parent, position: at + 1 }]),
      ),
    );
    // Rows are hidden as a deletion or a change of structure mode hides them, so that a redo leads back to the same rows.
    const hiddenState = ({ level, parent, state }: Row) => {
      const isAlone = level === 'acts' || places.has(parent);
      if (state !== 'active') return isAlone && state !== 'archived' ? 'deleted' : state;
      if (level !== 'scenes' && this.mode !== whole.mode) return 'archived';
      if (isAlone) return 'deleted';
      return places.has(this.rows.get(parent)?.parent ?? '') ? 'chapter_deleted' : 'act_deleted';
    };
    for (const [id, row] of this.rows) {
      const place = places.get(id);
      this.update(
        id,
        row,
        place ? { state: 'active', ...place, ...headings[id] } : { state: hiddenState(row) },
      );
    }
    if (whole.mode !== this.mode)
      this.sqlite.prepare('update novels set structure_mode = ? where id = ?').run(whole.mode, this.novelId);
  }

  /** Writes changed values. The row gets a later date, since pages show the version with the latest one. */
  private update(id: string, row: Row, wanted: Values): void {
    const present: object = row.heading ? { ...row, ...row.heading } : row;
    const names = Object.keys(wanted).filter((name) => wanted[name] !== (present as Values)[name]);
    if (!names.length) return;
    const columns = names.map((name) => (name === 'parent' ? parentColumns[row.level] : name));
    this.sqlite
      .prepare(
        `update ${row.level} set ${columns.map((name) => `${name} = ?`)},
          updated_at = max(?, strftime('%Y-%m-%dT%H:%M:%fZ', updated_at, '+0.001 seconds'))
        where id = ?`,
      )
      .run(...names.map((name) => wanted[name]), new Date().toISOString(), id);
  }
}
