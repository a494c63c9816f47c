import { useMemo } from 'react';
import type { PromptType } from '#shared/records/prompts';
import { useWholeList } from '../kit/records/whole-list';

export const byName = { sort: { field: 'name', order: 'ASC' } } as const;

/** The writer's prompts of one type, sorted by name. Undefined until they are loaded. */
export function usePrompts(type: PromptType) {
  const { data } = useWholeList('prompts', byName);
  return useMemo(() => data?.filter((prompt) => prompt.type === type), [data, type]);
}
