import { useEffect, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { findDefaultPrompt } from '#shared/prompts/default-prompt';
import { useWholeList } from '../../kit/records/whole-list';
import { collectPromptInputs } from '../../prompts/collect-inputs';
import { byName } from '../../prompts/use-prompts';

/** The deleted prompts that the writer has been told about. One notice is enough for all beats. */
const reported = new Set<string>();

/** The prompt that a beat has chosen, or the default one, which is not stored in the beat. */
export function useBeatPrompt(chosenId: string | null) {
  const notify = useNotify();
  const { data: all = [], isLoading, isSuccess } = useWholeList('prompts', byName);
  const prompts = useMemo(() => all.filter(({ type }) => type === 'scene_beat_completion'), [all]);
  const chosenPrompt = prompts.find(({ id }) => id === chosenId);
  const goneId = isSuccess && !chosenPrompt ? chosenId : null;
  useEffect(() => {
    if (!goneId || reported.has(goneId)) return;
    reported.add(goneId);
    notify('editor.beatBlock.promptRemovedSelectAnother', { type: 'warning' });
  }, [goneId, notify]);
  const prompt = chosenPrompt ?? findDefaultPrompt(prompts, 'scene_beat_completion') ?? null;
  const inputs = useMemo(() => collectPromptInputs(prompt, all), [prompt, all]);
  return { prompts, prompt, inputs, isLoading };
}
