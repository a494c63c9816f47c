import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection } from '#shared/records/models';
import { useWindowListeners } from '../kit/window-events';
import { useLoadedModels } from './use-models';

/** The status of a connection after its last use or test. */
export interface ProviderStatusEntry
  extends Pick<ProviderConnection, 'id' | 'providerKey' | 'enabled' | 'name' | 'lastTestedAt'> {
  status: ProviderConnection['lastStatus'];
  displayName: string;
}

function toEntry({ lastStatus: status, ...connection }: ProviderConnection): ProviderStatusEntry {
  return { ...connection, status, displayName: providerDefinitions[connection.providerKey].displayName };
}

const REFETCH_INTERVAL_MS = 60_000;

/** The status of all connections. It is loaded again every minute, and whenever the window gets the focus. */
export function useProviderStatuses() {
  const { data, error, dataUpdatedAt, refetch } = useLoadedModels({ refetchInterval: REFETCH_INTERVAL_MS });
  useWindowListeners({ focus: () => void refetch({ cancelRefetch: false }) });
  return {
    /** Undefined until the connections are loaded. */
    providers: data?.connections.map(toEntry),
    error,
    lastCheckedAt: dataUpdatedAt,
  };
}
