import type { QueryClient, QueryKey, SetDataOptions } from '@tanstack/react-query';

type Write = (queryKey: QueryKey, change: unknown, options?: SetDataOptions) => unknown;

/** Changes `setQueryData` so that an older answer of the program never replaces a newer one. */
export function keepNewestAnswers(client: QueryClient): QueryClient {
  const write = client.setQueryData.bind(client) as Write;
  const writeNews: Write = (queryKey, change, options) => {
    const current = client.getQueryData(queryKey);
    const newData = change instanceof Function ? change(current) : change;
    // React-admin copies single records from lists, which may be older than the records. It passes a function for that.
    // A record that this function does not change must not count as read again.
    if (change instanceof Function && (current === undefined || newData === current)) return current;
    write(queryKey, newData, options);
    // A read that is under way may have begun before this change. It starts again.
    client.refetchQueries({ queryKey, exact: true, fetchStatus: 'fetching' });
    return newData;
  };
  client.setQueryData = writeNews as QueryClient['setQueryData'];
  return client;
}
