/*
 * Shows three fields that edit one draft owned by the parent: a text field for the name, and menus
 * for the connection and the model. A typed name leaves through `onType` and a menu choice through
 * `onChoose`, so that the parent can save them differently. Both menus are filled from
 * `useModels`, and a choice passes through `withModel`, which sets the model and may fill in a
 * blank name.
 */
import { ListItemText, MenuItem, TextField } from '@mui/material';
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { useTextWithDefault } from '../../kit/fields/text-with-default';
import { useModels } from '../use-models';
import {
  connectionDisplayName,
  enabledModels,
  missingModelLabel,
  nameOf,
  type PromptModelDraft,
  withModel,
} from './prompt-model';

interface ModelChoiceProps {
  entryId: string;
  draft: PromptModelDraft;
  onType: (draft: PromptModelDraft) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  onChoose: (draft: PromptModelDraft) => void;
}

/** The fields for the name, the connection and the model of an entry. */
export function ModelChoice({ entryId, draft, onType, focusHandlers, onChoose }: ModelChoiceProps) {
  const translate = useTexts();
  const { enabledConnections, availabilityMap, isModelLoading, modelError } = useModels();
  const text = useTexts('prompts.modelEditor');
  const name = useTextWithDefault(draft.name, (name) => onType({ ...draft, name }));
  // Undefined if the draft's connection is not among the enabled ones. The connection menu then
  // shows an empty value, and `models` is empty.
  const connection = enabledConnections.find((one) => one.id === draft.connectionId);
  const models = enabledModels(connection, availabilityMap);
  // A select needs an option for its current value, so a chosen id that is not in `models` gets an
  // option of its own below.
  const isMissing = draft.modelId && !models.some((model) => model.id === draft.modelId);
  // A chosen model may no longer exist. The menu stays enabled then, so that the writer can go back to the default.
  const hasChoice = models.length > 0 || Boolean(draft.modelId);

  const chooseConnection = (connectionId: string) => {
    // The same connection must change nothing, because the lines below replace the chosen model.
    if (connectionId === draft.connectionId) return;
    const chosen = enabledConnections.find((one) => one.id === connectionId);
    // A model id belongs to one connection, so the draft moves to the first enabled model of the
    // new one. If there is none, `withModel` sets the model to null.
    onChoose(withModel({ ...draft, connectionId }, enabledModels(chosen, availabilityMap)[0]));
  };
  const chooseModel = (modelId: string) => {
    // In the menu, the empty value stands for null, the default of the connection.
    if (modelId === (draft.modelId ?? '')) return;
    // The empty value matches no model, so `withModel` gets undefined and stores null.
    onChoose(
      withModel(
        draft,
        models.find((model) => model.id === modelId),
      ),
    );
  };
  return (
    <>
      <TextField
        {...name}
        id={`${entryId}-name`}
        onFocus={focusHandlers.onFocus}
        onBlur={() => {
          // This prop overrides the `onBlur` that comes with `name`, so it has to be called here.
          name.onBlur();
          focusHandlers.onBlur();
        }}
        size="small"
        label={text('name')}
        placeholder={text('namePlaceholder')}
      />
      <TextField
        select
        id={`${entryId}-connection`}
        size="small"
        label={text('connectionLabel')}
        value={connection?.id ?? ''}
        disabled={isModelLoading || Boolean(modelError)}
        onChange={({ target }) => chooseConnection(target.value)}
      >
        {enabledConnections.map((one) => (
          <MenuItem key={one.id} value={one.id}>
            {connectionDisplayName(translate, one)}
          </MenuItem>
        ))}
      </TextField>
      <TextField
        select
        id={`${entryId}-model`}
        size="small"
        label={text('modelLabel')}
        value={draft.modelId ?? ''}
        disabled={!hasChoice}
        helperText={text(hasChoice ? 'modelHint' : 'noModelsHint')}
        onChange={({ target }) => chooseModel(target.value)}
        slotProps={{ select: { displayEmpty: true } }}
      >
        {option('', text('useProviderDefault_action_command'), text('connectionDefaultModel'))}
        {isMissing && option(draft.modelId!, missingModelLabel(translate, draft.modelId!))}
        {models.map((model) => option(model.id, nameOf(model), model.id))}
      </TextField>
    </>
  );
}

/**
 * Called as a function and not used as a component, because a MUI select reads `value` from its
 * direct children.
 */
const option = (value: string, name: string, detail?: string): ReactNode => (
  <MenuItem key={value} value={value}>
    <ListItemText primary={name} secondary={detail} sx={{ my: 0 }} />
  </MenuItem>
);
