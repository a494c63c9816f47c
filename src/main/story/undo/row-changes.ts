export type Values = Record<string, unknown>;

/** A change of one database row: its changed columns, or the whole row when it was inserted or deleted. */
export interface RowChange {
  table: string;
  /** The values of the primary key, as a JSON list. */
  key: string;
  /** Null for an inserted row. */
  before: Values | null;
  /** Null for a deleted row. */
  after: Values | null;
}

/** The columns that refer to the parent, by table. */
export const parentColumns: Record<string, string> = {
  acts: 'novel_id',
  chapters: 'act_id',
  scenes: 'chapter_id',
};

export const rowIdOf = ({ table, key }: RowChange) => `${table} ${key}`;

export const invert = <Change extends RowChange>(changes: Change[]): Change[] =>
  changes.map((change) => ({ ...change, before: change.after, after: change.before }));

/** Combines consecutive changes into one for each row. Rows that end as they began are left out. */
export function join(changes: RowChange[]): RowChange[] {
  const joined = new Map<string, RowChange>();
  for (const change of changes) {
    const earlier = joined.get(rowIdOf(change));
    const before = earlier ? earlier.before && { ...change.before, ...earlier.before } : change.before;
    const after = change.after && { ...earlier?.after, ...change.after };
    joined.set(rowIdOf(change), { ...change, before, after });
  }
  return [...joined.values()].map(withoutSameValues).filter((change) => !isEmpty(change));
}

function withoutSameValues(change: RowChange): RowChange {
  const { before, after } = change;
  if (!before || !after) return change;
  const isChanged = (name: string) => before[name] !== after[name];
  const parent = parentColumns[change.table];
  const isMove = parent !== undefined && parent in after && isChanged(parent);
  // The position under another parent belongs to the move, also if it is the same number.
  const names = Object.keys(after).filter((name) => isChanged(name) || (isMove && name === 'position'));
  return { ...change, before: pick(before, names), after: pick(after, names) };
}

export const pick = (values: Values, names: string[]): Values =>
  Object.fromEntries(names.map((name) => [name, values[name]]));

const isEmpty = ({ before, after }: RowChange) => !Object.keys(before ?? after ?? {}).length;

const structureTables = ['novels', 'acts', 'chapters', 'scenes'];
const placeColumns = ['state', 'position', 'act_id', 'chapter_id', 'structure_mode'];

/**
 * The part of the story in which the change adds, removes or moves something. Null for other changes. Databases store
 * these names, so the lore keeps its older one.
 */
export function rearrangedPart({ table, before, after }: RowChange): 'structure' | 'codex' | null {
  if (before && after && !placeColumns.some((name) => name in after)) return null;
  return structureTables.includes(table) ? 'structure' : 'codex';
}

/**
 * The change without the places of acts, chapters and scenes. Their rows are kept when they are deleted, so only a row that
 * a change of structure mode has removed is still a whole one.
 */
export function withoutPlace<Change extends RowChange>(change: Change): Change[] {
  const { before, after } = change;
  if (!after || rearrangedPart(change) !== 'structure') return [change];
  const names = Object.keys(before ?? {}).filter((name) => !placeColumns.includes(name));
  return names.length ? [{ ...change, before: pick(before!, names), after: pick(after, names) }] : [];
}
