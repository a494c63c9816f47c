import { useQuery } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../../kit/bridge';
import { useWholeList } from '../../kit/whole-list';
import { collectPromptInputs } from '../../prompts/collect-inputs';

const byName = { sort: { field: 'name', order: 'ASC' } } as const;
const usualPrompt = 'General Prose Generation';

/** Of which prompts the writer has heard that they are gone: once is enough for all beats. */
const missed = new Set<string>();

/** The prompt that a beat has chosen, or else the usual one. Nothing is written into a beat before the writer chooses. */
export function useBeatPrompt(chosenId: string | null) {
  const notify = useNotify();
  const { data: all = [], isLoading, isSuccess } = useWholeList('prompts', byName);
  const prompts = useMemo(() => all.filter(({ type }) => type === 'scene_beat_completion'), [all]);
  const chosen = prompts.find(({ id }) => id === chosenId);
  const { data: found } = useQuery({
    queryKey: ['prompts', 'getOne', chosenId],
    queryFn: async () => (await bridge.prompts.getOne(chosenId!)).data,
    enabled: isSuccess && Boolean(chosenId) && !chosen,
  });
  const isGone = found === null;
  useEffect(() => {
    if (!isGone || !chosenId || missed.has(chosenId)) return;
    missed.add(chosenId);
    notify('editor.beatBlock.promptRemovedSelectAnother', { type: 'warning' });
  }, [isGone, chosenId, notify]);
  const usual = prompts.find(({ name }) => name === usualPrompt) ?? prompts[0];
  const prompt = chosen ?? (chosenId && !isGone ? null : (usual ?? null));
  const inputs = useMemo(() => collectPromptInputs(prompt, all), [prompt, all]);
  return {
    prompts,
    prompt,
    inputs,
    isLoading: isLoading || (Boolean(chosenId) && !chosen && found === undefined),
  };
}
