/*
 * Reads a list page by page into one array and offers it as a query. `useWholeList` lays the
 * pending changes over the cached rows through `select`, so the cache itself keeps what the
 * program returned.
 */
import { queryOptions, useQuery } from '@tanstack/react-query';
import type { ListParams, ListResult } from '#shared/records/common';
import { bridge } from '../bridge';
import { useChanges } from './pending-changes';

/**
 * Members of `bridge` without a fitting `getList` become `never` and drop out of the union.
 */
type Listed = {
  [Name in keyof typeof bridge]: (typeof bridge)[Name] extends {
    getList: (params: ListParams | undefined) => Promise<ListResult<infer Row>>;
  }
    ? { name: Name; row: Row }
    : never;
}[keyof typeof bridge];
type ListName = Listed['name'];
type RowOf<Name extends ListName> = Extract<Listed, { name: Name }>['row'];
type Choice = Pick<ListParams, 'sort' | 'filter'>;

const rowsPerPage = 200;

export async function readWholeList<Name extends ListName>(
  name: Name,
  choice: Choice = {},
): Promise<RowOf<Name>[]> {
  const { getList } = bridge[name] as { getList: (params: ListParams) => Promise<ListResult<RowOf<Name>>> };
  const rows: RowOf<Name>[] = [];
  for (let page = 1; ; page += 1) {
    const { data, total } = await getList({ page, perPage: rowsPerPage, ...choice });
    rows.push(...data);
    // With a total of 450, the pages bring 200, 200 and 50 rows, and the third ends the loop. An
    // empty page ends it too, in case the total is never reached.
    if (data.length === 0 || rows.length >= total) return rows;
  }
}

export const wholeListQuery = <Name extends ListName>(name: Name, choice: Choice = {}) =>
  queryOptions({ queryKey: [name, 'getList', choice], queryFn: () => readWholeList(name, choice) });

/** All rows of a list, with the pending changes of this page. They are read again when the list changes. */
export function useWholeList<Name extends ListName>(
  name: Name,
  choice: Choice = {},
  { enabled = true }: { enabled?: boolean } = {},
) {
  const { novelId } = (choice.filter ?? {}) as { novelId?: string };
  // Without a novel in the filter, no owner is passed, and the pending changes of every owner
  // apply.
  const select = useChanges<RowOf<Name>[]>(name, ...(novelId ? [novelId] : []));
  return useQuery({ ...wholeListQuery(name, choice), select, enabled });
}
