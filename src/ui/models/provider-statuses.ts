import { useCallback, useEffect, useMemo } from 'react';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection, ProviderConnectionStatus, ProviderKey } from '#shared/records/models';
import { messageOf } from '../kit/errors';
import { useKnownModels } from './use-models';

/** How a connection stood when it was last used or tested. */
export interface ProviderStatusEntry {
  id: string;
  providerKey: ProviderKey;
  status: ProviderConnectionStatus;
  enabled: boolean;
  name: string;
  displayName: string;
  lastTestedAt: string | null;
}

function toEntry(connection: ProviderConnection): ProviderStatusEntry {
  const { id, providerKey, lastStatus, enabled, name, lastTestedAt } = connection;
  const displayName = providerDefinitions[providerKey]?.displayName ?? providerKey;
  return {
    id,
    providerKey,
    status: lastStatus ?? 'disconnected',
    enabled,
    name: name.trim() || displayName,
    displayName,
    lastTestedAt: lastTestedAt ?? null,
  };
}

/** In milliseconds. */
const betweenLooks = 60_000;

/** The connections as they stand, looked at again from time to time and whenever the writer comes back. */
export function useProviderStatuses() {
  const { data, isFetching, error, dataUpdatedAt, refetch } = useKnownModels({
    refetchInterval: betweenLooks,
  });
  const refresh = useCallback(() => refetch({ cancelRefetch: false }), [refetch]);
  useEffect(() => {
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [refresh]);
  return useMemo(
    () => ({
      /** Nothing as long as it is not known. */
      providers: data?.connections.map(toEntry),
      isLoading: isFetching,
      error: error && (messageOf(error) || 'Unable to load provider status.'),
      lastCheckedAt: dataUpdatedAt || null,
      refresh,
    }),
    [data, isFetching, error, dataUpdatedAt, refresh],
  );
}
