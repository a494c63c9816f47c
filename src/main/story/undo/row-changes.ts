export type Values = Record<string, unknown>;

/** What was done to one row: the columns that changed, or the whole row where it came or went. */
export interface RowChange {
  table: string;
  /** The values of its primary key, as a JSON list. */
  key: string;
  /** Null where there was no row. */
  before: Values | null;
  after: Values | null;
}

export const idOf = ({ table, key }: RowChange) => `${table} ${key}`;

export const invert = <Change extends RowChange>(changes: Change[]): Change[] =>
  changes.map((change) => ({ ...change, before: change.after, after: change.before }));

/** Changes that follow one another as one for each row. What has come back to where it was is none. */
export function join(changes: RowChange[]): RowChange[] {
  const joined = new Map<string, RowChange>();
  for (const change of changes) {
    const earlier = joined.get(idOf(change));
    const before = earlier ? earlier.before && { ...change.before, ...earlier.before } : change.before;
    const after = change.after && { ...earlier?.after, ...change.after };
    joined.set(idOf(change), { ...change, before, after });
  }
  return [...joined.values()].map(withoutSameValues).filter((change) => !isEmpty(change));
}

function withoutSameValues(change: RowChange): RowChange {
  const { before, after } = change;
  if (!before || !after) return change;
  const changed = Object.keys(after).filter((name) => before[name] !== after[name]);
  return { ...change, before: choose(before, changed), after: choose(after, changed) };
}

export const choose = (values: Values, names: string[]): Values =>
  Object.fromEntries(names.map((name) => [name, values[name]]));

const isEmpty = ({ before, after }: RowChange) => !Object.keys(before ?? after ?? {}).length;

const structure = ['novels', 'acts', 'chapters', 'scenes'];
const places = ['state', 'position', 'act_id', 'chapter_id', 'structure_mode'];

/** The part of the story in which something comes, goes or moves with the change, if it does. */
export function partOf({ table, before, after }: RowChange): 'structure' | 'codex' | null {
  if (before && after && !places.some((name) => name in after)) return null;
  return structure.includes(table) ? 'structure' : 'codex';
}
