import { useEffect, useMemo, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import { ReasoningEffort } from '#shared/records/models';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { updateAiJobLabels } from '../../jobs/queue';
import { messageOf } from '../../kit/errors';
import { useAutosave } from '../../kit/saving/autosave';
import { distanceFromScreen } from '../../novel/distance-from-screen';
import { useSceneSurroundings } from '../../novel/SceneSurroundings';
import type { PromptInputValues } from '../../prompts/choices/input-values';
import type { TweakerTab } from '../../prompts/choices/PromptTweakerDialog';
import { useFindScene } from '../find-scene';
import { runAt } from '../runs';
import type { BeatControlsProps } from './BeatControls';
import { beatKey, writeFromBeat } from './beat-writing';
import { useBeatModel } from './use-beat-model';
import { useBeatPrompt } from './use-beat-prompt';

const noInputs: PromptInputValues = {};

/** The settings of a beat, which are stored in it, and the functions to write from it. */
export function useBeat({ editor, node, getPos, updateAttributes, sceneId, beatId }: BeatControlsProps) {
  const translate = useTexts();
  const notify = useNotify();
  const { novelId, spellcheckSettings } = useSceneSurroundings();
  const [isTweaking, setTweaking] = useState(false);
  const [tab, setTab] = useState<TweakerTab>('tweak');
  /** The id of a job that was started before the page knew the name of its model. */
  const unnamedJob = useRef<string>(null);
  const findScene = useFindScene();
  const foundScene = findScene(sceneId);
  const { prompts, prompt, isLoading, inputs } = useBeatPrompt(node.attrs.prompt);
  // The values are saved after a pause, so that typing in a field does not change the scene with every key.
  const inputsDraft = useAutosave<PromptInputValues>({
    statusKey: `${beatKey(sceneId, beatId)}:inputs`,
    stored: node.attrs.inputs ?? noInputs,
    delay: 1000,
    isSame: isSameValue,
    save: async (inputs) => updateAttributes({ inputs }),
  });
  const change = (inputId: string, value: unknown) =>
    inputsDraft.change((values) => ({ ...values, [inputId]: value }));
  const model = useBeatModel(node.attrs.model, prompt);
  const stored = ReasoningEffort.safeParse(node.attrs.reasoningEffort);
  const effort = stored.success ? stored.data : 'medium';
  const reasoningEffort = chooseReasoningEffort(model.reasoningControl, effort) ?? undefined;
  const { preferredModel, hasProviders } = model;
  const request = useMemo(
    () =>
      prompt && {
        sceneId,
        beatNodeId: beatId,
        promptId: prompt.id,
        inputValues: inputsDraft.value,
        ...(preferredModel && { model: preferredModel }),
        ...(reasoningEffort && { reasoningEffort }),
      },
    [sceneId, beatId, prompt, inputsDraft.value, preferredModel, reasoningEffort],
  );
  const whyNoPrompt = isLoading ? 'prompts.selector.loading' : 'ai.generationControls.selectPromptFirst';
  const whyNoModel = hasProviders ? undefined : 'prompts.selector.noProviders';
  const obstacle = prompt ? whyNoModel : whyNoPrompt;

  const generate = () => {
    // The retry button of a pending text can be pressed when there is no model any more.
    if (obstacle) return notify(obstacle, { type: 'warning' });
    if (!request) return;
    inputsDraft.saveNow();
    const { callId } = writeFromBeat({
      editor,
      payload: request,
      source: { kind: 'scene_beat', label: foundScene.label, novelId, sceneId, beatId },
      ...model.job,
      spellcheckSettings,
      // The beat itself shows the error if it is on the screen. A notice would cover its retry button.
      onFailed: (error) => isInSight() || notify(messageOf(error), { type: 'error', autoHideDuration: 6000 }),
    });
    if (!model.isKnown) unnamedJob.current = callId;
    setTweaking(false);
  };
  useEffect(() => {
    if (!model.isKnown || !unnamedJob.current) return;
    const { modelSelectionForQueue, ...labels } = model.job;
    const providerConnectionId = modelSelectionForQueue?.connectionId ?? null;
    updateAiJobLabels(unnamedJob.current, { providerConnectionId, ...labels });
    unnamedJob.current = null;
  });
  /** Returns the latest version of the beat, which the writer may be editing. */
  const find = () => {
    const position = editor.isDestroyed ? undefined : getPos();
    return position === undefined ? null : editor.state.doc.nodeAt(position);
  };
  const isInSight = () => {
    const block = find() && editor.view.nodeDOM(getPos()!);
    return block instanceof Element && distanceFromScreen(block) === 0;
  };
  return {
    editor,
    beatId,
    find,
    /** Deletes the text that was written from the beat. */
    clear: () => {
      const beat = find();
      if (beat) editor.commands.clearBeat(beat);
    },
    scene: foundScene.scene,
    prompt,
    inputs,
    entered: {
      values: inputsDraft.value,
      change,
      /** Saves a choice at once, or it would become a later undo step than the words typed after it. */
      choose(inputId: string, value: unknown) {
        change(inputId, value);
        inputsDraft.saveNow();
      },
    },
    model,
    request,
    currentRun: () => runAt(beatKey(sceneId, beatId)),
    generate,
    tweaker: {
      isOpen: isTweaking,
      open: () => setTweaking(true),
      /** Opens the dialog at the inputs. */
      openInputs: () => {
        setTab('tweak');
        setTweaking(true);
      },
      close: () => setTweaking(false),
      tab,
      setTab,
    },
    selector: {
      ...model.selector,
      prompts,
      isLoading,
      selectedPromptId: prompt?.id ?? null,
      onSelect: (promptId: string) => {
        // The same prompt keeps what was entered for it.
        if (promptId === prompt?.id) return updateAttributes({ prompt: promptId });
        inputsDraft.discard();
        updateAttributes({ prompt: promptId, inputs: {} });
      },
      onSelectModel: (key: string | null) => updateAttributes({ model: model.choose(key) }),
      onGenerate: generate,
      isGenerateDisabled: Boolean(obstacle),
      generateDisabledReason: obstacle && translate(obstacle),
      reasoningEffort: effort,
      onReasoningEffortChange: (chosen: ReasoningEffort) => updateAttributes({ reasoningEffort: chosen }),
    },
  };
}

export type Beat = ReturnType<typeof useBeat>;
