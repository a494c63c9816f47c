import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { bridge } from '../kit/bridge';
import { modelQueries } from './use-models';

/** On every page: a model that is switched off in one window leaves the menus of all of them. */
export function ModelChangeRefresher() {
  const client = useQueryClient();
  useEffect(
    () => bridge.llmProviders?.onChange(() => void client.invalidateQueries({ queryKey: [modelQueries] })),
    [client],
  );
  return null;
}
