import { useCallback, useMemo } from 'react';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection, ProviderConnectionStatus, ProviderKey } from '#shared/records/models';
import { messageOf } from '../kit/errors';
import { useWindowListeners } from '../kit/window-events';
import { useLoadedModels } from './use-models';

/** The status of a connection after its last use or test. */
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

const REFETCH_INTERVAL_MS = 60_000;

/** The status of all connections. It is loaded again every minute, and whenever the window gets the focus. */
export function useProviderStatuses() {
  const { data, isFetching, error, dataUpdatedAt, refetch } = useLoadedModels({
    refetchInterval: REFETCH_INTERVAL_MS,
  });
  const refresh = useCallback(() => refetch({ cancelRefetch: false }), [refetch]);
  useWindowListeners({ focus: refresh });
  return useMemo(
    () => ({
      /** Undefined until the connections are loaded. */
      providers: data?.connections.map(toEntry),
      isLoading: isFetching,
      error: error && (messageOf(error) || 'Unable to load provider status.'),
      lastCheckedAt: dataUpdatedAt || null,
      refresh,
    }),
    [data, isFetching, error, dataUpdatedAt, refresh],
  );
}
