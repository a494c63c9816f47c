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

const outlineTables = ['novels', 'acts', 'chapters'];
const placeColumns = ['state', 'position', 'chapter_id'];

/** Whether the change adds, removes or moves something that is not in the outline. Later steps that do so depend on it. */
export const isRearrangement = ({ table, before, after }: RowChange): boolean =>
  ![...outlineTables, 'scenes'].includes(table) &&
  (!before || !after || ['state', 'position'].some((name) => name in after));

/** Whether the change belongs to the outline of the novel: to its acts and chapters, or to the places of its scenes. */
export const isOfOutline = ({ table, before, after }: RowChange): boolean =>
  outlineTables.includes(table) ||
  (table === 'scenes' && (!before || !after || placeColumns.some((name) => name in after)));

/** Whether the change only makes room in the outline for something else. */
export const isRenumbered = ({ table, before, after }: RowChange): boolean =>
  table in parentColumns && Boolean(before && after) && Object.keys(after!).join() === 'position';

/** The change without what belongs to the outline of the novel. */
export function withoutPlace<Change extends RowChange>(change: Change): Change[] {
  const { table, before, after } = change;
  if (outlineTables.includes(table)) return [];
  if (table !== 'scenes') return [change];
  const names = before && after ? Object.keys(after).filter((name) => !placeColumns.includes(name)) : [];
  return names.length ? [{ ...change, before: pick(before!, names), after: pick(after!, names) }] : [];
}
