/*
 * Adds one more screen to the application and then starts it. The screen keeps the choices in
 * local state and hands the same values to two prompt selectors, two rows of inputs and one
 * dialog, so a change in one place shows in the others. It prints the state as JSON, from which a
 * test can read what was chosen. The scene and the beat for the dialog come from the address.
 */
import { Box } from '@mui/material';
import { useState } from 'react';
import { useSearchParams } from 'react-router';
import type { ReasoningEffort } from '#shared/records/models';
import { useWholeList } from '../../src/ui/kit/records/whole-list';
import { useModels } from '../../src/ui/models/use-models';
import type { PromptInputValues } from '../../src/ui/prompts/choices/input-values';
import { PromptInputsInline } from '../../src/ui/prompts/choices/PromptInputsInline';
import { PromptSelector } from '../../src/ui/prompts/choices/PromptSelector';
import { PromptTweakerDialog, type TweakerTab } from '../../src/ui/prompts/choices/PromptTweakerDialog';
import { screens } from '../../src/ui/shell/areas';

/** A page on which the tests choose prompts, models and inputs, once with the tweaker dialog and once without. */
function ChoicesPage() {
  const [searchParams] = useSearchParams();
  const prompts = useWholeList('prompts', { sort: { field: 'name', order: 'ASC' } });
  const models = useModels();
  const [promptId, setPromptId] = useState<string | null>(null);
  const [modelKey, setModelKey] = useState<string | null>(null);
  const [effort, setEffort] = useState<ReasoningEffort>('medium');
  const [values, setValues] = useState<PromptInputValues>({});
  const [isTweaking, setTweaking] = useState(false);
  const [tab, setTab] = useState<TweakerTab>('tweak');
  const [generated, setGenerated] = useState(0);
  // Until the list is loaded there is no prompt, even if an id is set. The name in the output, the
  // inputs and the button for generating all depend on this lookup.
  const prompt = prompts.data?.find(({ id }) => id === promptId) ?? null;
  const model = models.modelOptions.find(({ key }) => key === modelKey);
  const inputs = prompt?.inputs ?? [];
  // The new values are built from the latest state and not from the ones last drawn, so two
  // changes in quick succession do not undo each other.
  const change = (id: string, value: unknown) => setValues((others) => ({ ...others, [id]: value }));
  const openTweaker = () => setTweaking(true);
  // The models are spread first, so the properties named below win where both have the same one.
  const choices = {
    ...models,
    prompts: prompts.data ?? [],
    isLoading: prompts.isLoading,
    selectedPromptId: promptId,
    onSelect: setPromptId,
    // Nothing is generated here; the counter just shows that the button was used.
    onGenerate: () => setGenerated((count) => count + 1),
    isGenerateDisabled: !prompt,
    selectedModelLabel: model?.modelName,
    selectedModelKey: modelKey,
    promptModelOptions: [],
    onSelectModel: setModelKey,
    reasoningControl: model?.reasoningControl ?? null,
    reasoningEffort: effort,
    onReasoningEffortChange: setEffort,
  };
  return (
    <Box sx={{ p: 3, pt: 12, display: 'grid', gap: 3 }}>
      <section id="beat">
        <PromptSelector {...choices} onOpenTweaker={openTweaker} />
        <PromptInputsInline {...{ inputs, values }} onValueChange={change} onOpenTweaker={openTweaker} />
      </section>
      <section id="chat">
        <PromptSelector {...choices} primaryAction="menu" showPlayIcon={false} />
        <PromptInputsInline {...{ inputs, values }} onValueChange={change} />
      </section>
      <output id="chosen">
        {JSON.stringify({ prompt: prompt?.name, modelKey, effort, values, generated })}
      </output>
      <PromptTweakerDialog
        {...choices}
        open={isTweaking}
        onClose={() => setTweaking(false)}
        tab={tab}
        onTab={setTab}
        prompt={prompt}
        inputDefinitions={inputs}
        inputValues={values}
        onInputValueChange={change}
        sceneId={searchParams.get('scene') ?? ''}
        beatNodeId={searchParams.get('beat') ?? ''}
        hasEnabledProviders={models.enabledConnections.length > 0}
      />
    </Box>
  );
}

// This has to happen before the application starts, and the path must match the address that the
// tests open.
screens.push({ path: '/novels/:novelId/settings/choices', screen: ChoicesPage });
// A static import would run before the line above, as imports are evaluated first. The dynamic one
// keeps the order.
await import('../../src/ui/main');
