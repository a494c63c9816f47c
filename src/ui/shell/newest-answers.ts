import type { QueryClient, QueryKey, SetDataOptions } from '@tanstack/react-query';

type Write = (queryKey: QueryKey, change: unknown, options?: SetDataOptions) => unknown;

/** What a page knows of the program's records: an older answer never takes the place of a newer one. */
export function keepNewestAnswers(client: QueryClient): QueryClient {
  const write = client.setQueryData.bind(client) as Write;
  const writeNews: Write = (queryKey, change, options) => {
    // The pages' frame copies single records out of a list, which may have been read before they were changed.
    if (change instanceof Function && client.getQueryData(queryKey) === undefined) return undefined;
    const news = write(queryKey, change, options);
    // An answer that is still on its way may not know of them.
    client.refetchQueries({ queryKey, exact: true, fetchStatus: 'fetching' });
    return news;
  };
  client.setQueryData = writeNews as QueryClient['setQueryData'];
  return client;
}
