import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { bridge } from '../kit/bridge';
import { MODELS_QUERY_KEY } from './use-models';

/** Reloads connections and models after changes, also those in other windows. Every page contains it. */
export function ModelChangeRefresher() {
  const client = useQueryClient();
  useEffect(
    () => bridge.llmProviders.onChange(() => void client.invalidateQueries({ queryKey: [MODELS_QUERY_KEY] })),
    [client],
  );
  return null;
}
