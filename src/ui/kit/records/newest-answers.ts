import type { QueryClient, QueryKey, SetDataOptions } from '@tanstack/react-query';

type Write = (queryKey: QueryKey, change: unknown, options?: SetDataOptions) => unknown;

/** What a page knows of the program's records: an older answer never takes the place of a newer one. */
export function keepNewestAnswers(client: QueryClient): QueryClient {
  const write = client.setQueryData.bind(client) as Write;
  const writeNews: Write = (queryKey, change, options) => {
    const known = client.getQueryData(queryKey);
    const news = change instanceof Function ? change(known) : change;
    // The pages' frame copies single records out of a list, which may have been read before they were changed. Nor does
    // a record that it leaves as it was count as read again.
    if (change instanceof Function && (known === undefined || news === known)) return known;
    write(queryKey, news, options);
    // An answer that is still on its way may not know of them.
    client.refetchQueries({ queryKey, exact: true, fetchStatus: 'fetching' });
    return news;
  };
  client.setQueryData = writeNews as QueryClient['setQueryData'];
  return client;
}
