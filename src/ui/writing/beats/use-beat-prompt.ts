import { useQuery } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../../kit/bridge';
import { useWholeList } from '../../kit/records/whole-list';
import { collectPromptInputs } from '../../prompts/collect-inputs';

const byName = { sort: { field: 'name', order: 'ASC' } } as const;
const DEFAULT_PROMPT = 'General Prose Generation';

/** The deleted prompts that the writer has been told about. One notice is enough for all beats. */
const reported = new Set<string>();

/** The prompt that a beat has chosen, or the default one, which is not stored in the beat. */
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
    if (!isGone || !chosenId || reported.has(chosenId)) return;
    reported.add(chosenId);
    notify('editor.beatBlock.promptRemovedSelectAnother', { type: 'warning' });
  }, [isGone, chosenId, notify]);
  const usual = prompts.find(({ name }) => name === DEFAULT_PROMPT) ?? prompts[0];
  const prompt = chosen ?? (chosenId && !isGone ? null : (usual ?? null));
  const inputs = useMemo(() => collectPromptInputs(prompt, all), [prompt, all]);
  return {
    prompts,
    prompt,
    inputs,
    isLoading: isLoading || (Boolean(chosenId) && !chosen && found === undefined),
  };
}
