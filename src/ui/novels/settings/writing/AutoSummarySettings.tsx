/*
 * Lets the writer choose when summaries are updated and with which prompts and model. The fields
 * read one settings object from useSavedSettings, and each field sends back only the property that
 * it changes. ModelChoice also acts without a click: it resets a stored model that is no longer
 * among the loaded ones.
 */
import Tune from '@mui/icons-material/Tune';
import { Box, Button, FormControlLabel, MenuItem, Switch, TextField, Typography } from '@mui/material';
import { useEffect, useState } from 'react';
import { useNotify } from 'react-admin';
import type { AutoSummaryMode, AutoSummarySettings } from '#shared/records/preferences';
import { useTexts } from '../../../i18n/use-texts';
import { modelOptionKey } from '../../../models/model-options';
import { useLoadedModels } from '../../../models/use-models';
import { PromptCollectionDialog } from '../../../prompts/prompt-collection';
import { usePrompts } from '../../../prompts/use-prompts';
import { type AutoSummaryModel, autoSummaryModels } from './auto-summary-models';
import { PromptChoice } from './PromptChoice';
import { SettingsCard, useSavedSettings } from './SettingsCard';

/** The settings for updating summaries after the writer has accepted a model's text. */
export function AutoSummarySettingsSection({ novelId }: { novelId: string }) {
  const text = useTexts('novels.settings.autoSummary');
  return (
    <SettingsCard novelId={novelId} text={text}>
      <Fields novelId={novelId} />
    </SettingsCard>
  );
}

/**
 * The menu shows the modes in this order. The type rejects unknown modes but does not notice a
 * missing one, so a new mode must be added here, along with its texts under modes and
 * modeDescriptions.
 */
const modes: AutoSummaryMode[] = ['off', 'regenerate', 'update', 'smart'];

/**
 * Both prompt fields choose from the same list of prompts. The mode decides which of them reports
 * a missing choice: "regenerate" concerns the first, "update" the second, "smart" both and "off"
 * neither.
 */
function Fields({ novelId }: { novelId: string }) {
  const text = useTexts('novels.settings.autoSummary');
  // Undefined while loading, so the message about having no prompts appears only for a list that
  // has loaded and is empty.
  const prompts = usePrompts('scene_summarization');
  const { value: settings, change: changeAll } = useSavedSettings(novelId, 'autoSummarySettings');
  // Merges into the current settings that changeAll supplies, not into those of this render. Two
  // changes in quick succession, such as the mode and then the switch, therefore do not overwrite
  // each other.
  const change = (changed: Partial<AutoSummarySettings>) =>
    changeAll((current) => ({ ...current, ...changed }));
  return (
    <>
      <ManagePrompts />
      <TextField
        select
        margin="none"
        label={text('modeLabel')}
        helperText={text(`modeDescriptions.${settings.mode}`)}
        value={settings.mode}
        onChange={(event) => change({ mode: event.target.value as AutoSummaryMode })}
      >
        {modes.map((mode) => (
          <MenuItem key={mode} value={mode}>
            {text(`modes.${mode}`)}
          </MenuItem>
        ))}
      </TextField>
      <Box>
        <FormControlLabel
          control={
            <Switch
              checked={settings.includeRewriteApply}
              onChange={(_, includeRewriteApply) => change({ includeRewriteApply })}
            />
          }
          label={text('includeRewriteApplyLabel')}
        />
        <Typography variant="caption" component="p" color="text.secondary">
          {text('includeRewriteApplyHelp')}
        </Typography>
      </Box>
      <PromptChoice
        label={text('regeneratePromptLabel')}
        prompts={prompts}
        value={settings.regeneratePromptId}
        onChange={(regeneratePromptId) => change({ regeneratePromptId })}
        noneOption={text('promptDefaultOption')}
        help={text('regeneratePromptHelp')}
        missingHelp={text('missingRegeneratePromptHelp')}
        neededHelp={['regenerate', 'smart'].includes(settings.mode) && text('promptNeeded')}
      />
      <PromptChoice
        label={text('updatePromptLabel')}
        prompts={prompts}
        value={settings.updatePromptId}
        onChange={(updatePromptId) => change({ updatePromptId })}
        noneOption={text('promptDefaultOption')}
        help={text('updatePromptHelp')}
        missingHelp={text('missingUpdatePromptHelp')}
        neededHelp={['update', 'smart'].includes(settings.mode) && text('promptNeeded')}
      />
      <ModelChoice model={settings.model} onChange={(model) => change({ model })} />
      {prompts?.length === 0 && (
        <Typography variant="caption" color="warning.main">
          {text('noPrompts')}
        </Typography>
      )}
    </>
  );
}

/**
 * Keeps the open state to itself, so opening or closing the dialog does not render the settings
 * fields again.
 */
function ManagePrompts() {
  const text = useTexts('novels.settings.autoSummary');
  const [isOpen, setOpen] = useState(false);
  return (
    <Box>
      <Button variant="outlined" startIcon={<Tune />} onClick={() => setOpen(true)}>
        {text('managePromptsButton_action_command')}
      </Button>
      <Typography variant="caption" component="p" color="text.secondary" sx={{ mt: 0.5 }}>
        {text('managePromptsHelp')}
      </Typography>
      <PromptCollectionDialog open={isOpen} onClose={() => setOpen(false)} />
    </Box>
  );
}

interface ModelChoiceProps {
  /**
   * Null selects the first entry of the menu, which has an empty value.
   */
  model: AutoSummarySettings['model'];
  onChange: (model: AutoSummarySettings['model']) => void;
}

/**
 * Compares the stored model with the loaded ones by key, since the stored object holds only ids
 * and is never the same object as an option.
 */
function ModelChoice({ model, onChange }: ModelChoiceProps) {
  const text = useTexts('novels.settings.autoSummary');
  const notify = useNotify();
  const { data: loadedModels } = useLoadedModels();
  // Stays undefined until the models have loaded. The checks below depend on telling this apart
  // from an empty list.
  const options = loadedModels && autoSummaryModels(loadedModels);
  const chosenOption = model && options?.find(({ key }) => key === modelOptionKey(model));
  // A model counts as gone only once the options are known. Without that condition, each stored
  // model would be reset while the list is still loading.
  const isGone = Boolean(model && options && !chosenOption);
  // biome-ignore lint/correctness/useExhaustiveDependencies: tells the writer once, when the model has gone
  useEffect(() => {
    // Resetting the model to null makes isGone false again, which ends the cycle. onChange is a
    // new function on each render of the parent, so as a dependency it could repeat the reset and
    // the message before the change has arrived.
    if (!isGone) return;
    onChange(null);
    notify(text('removedModelReset'), { type: 'warning' });
  }, [isGone]);

  // An ordinary model reads like "Home • model-a". The default of a provider has a text of its
  // own, and a different one if the name behind it is null.
  const labelOf = ({ connectionName: connection, modelName: name, isProviderDefault }: AutoSummaryModel) => {
    if (!isProviderDefault) return `${connection} • ${name}`;
    if (name === null) return text('providerDefaultOptionUnknown', { connection });
    return text('providerDefaultOption', { connection, model: name });
  };
  return (
    <TextField
      select
      margin="none"
      label={text('modelLabel')}
      helperText={text('modelHelp')}
      value={chosenOption?.key ?? ''}
      onChange={(event) => {
        // The entry with the empty value has no matching option, so choosing it gives null.
        // Otherwise only the two ids are kept, without the names shown in the menu.
        const option = options?.find(({ key }) => key === event.target.value);
        onChange(option ? { connectionId: option.connectionId, modelId: option.modelId } : null);
      }}
      slotProps={{ select: { displayEmpty: true } }}
    >
      <MenuItem value="">{text('modelPromptDefaultOption')}</MenuItem>
      {options?.length === 0 && <MenuItem disabled>{text('noModels')}</MenuItem>}
      {options?.map((option) => (
        <MenuItem key={option.key} value={option.key}>
          {labelOf(option)}
        </MenuItem>
      ))}
    </TextField>
  );
}
