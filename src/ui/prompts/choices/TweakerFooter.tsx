import PlayArrow from '@mui/icons-material/PlayArrow';
import {
  Box,
  Button,
  CircularProgress,
  FormControl,
  FormHelperText,
  InputLabel,
  ListItemText,
  MenuItem,
  Select,
  Typography,
} from '@mui/material';
import { type ReactNode, useId } from 'react';
import { useTranslate } from 'react-admin';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { announce } from '../../kit/window-events';
import { connectionCaption, type ModelChoices } from './model-items';
import { reasoningEffortLabel } from './reasoning-labels';

export interface TweakerFooterProps extends ModelChoices {
  onGenerate: () => void;
  /** Null until the connections are loaded. */
  hasEnabledProviders: boolean | null;
  reasoningControl: ReasoningCapability | null;
  reasoningEffort: ReasoningEffort;
  onReasoningEffortChange: (effort: ReasoningEffort) => void;
}

/**
 * The choice of model and reasoning effort with the "Generate" button. Without connections, a link to their settings.
 */
export function TweakerFooter(props: TweakerFooterProps) {
  const translate = useTranslate();
  if (!props.isModelLoading && props.hasEnabledProviders === false) return <NoProviders />;
  return (
    <Box sx={footer}>
      <ModelSelect {...props} />
      {props.reasoningControl && <ReasoningSelect {...props} reasoningControl={props.reasoningControl} />}
      {props.isModelLoading && <CircularProgress size={20} sx={{ mt: 1.25 }} />}
      <Button variant="contained" startIcon={<PlayArrow />} onClick={props.onGenerate} sx={{ ml: 'auto' }}>
        {translate('prompts.tweakerDialog.generate_action_behavior')}
      </Button>
    </Box>
  );
}

const footer = { display: 'flex', flexWrap: 'wrap', alignItems: 'flex-start', gap: 2, px: 3, py: 2 } as const;

function NoProviders() {
  const translate = useTranslate();
  return (
    <Box sx={{ ...footer, alignItems: 'center' }}>
      <Typography variant="body2" sx={{ flex: '1 1 240px' }}>
        {translate('prompts.tweakerDialog.noProviders')}
      </Typography>
      <Button variant="outlined" onClick={() => announce('tamberlyn:open-llm-providers-dialog')}>
        {translate('prompts.tweakerDialog.manageProviders_action_command')}
      </Button>
    </Box>
  );
}

function ModelSelect(props: TweakerFooterProps) {
  const { modelOptions, selectedModelKey, onSelectModel, isModelLoading, modelError } = props;
  const translate = useTranslate();
  const byDefault = translate('prompts.tweakerDialog.useProviderDefault_action_command');
  const nameOf = (key: string) => {
    const option = modelOptions.find((option) => option.key === key);
    return option ? `${option.modelName} (${option.connectionName})` : key;
  };
  const isEmpty = modelOptions.length === 0;
  return (
    <LabeledSelect
      label={translate('prompts.tweakerDialog.model_title')}
      value={selectedModelKey ?? ''}
      onChange={(key) => onSelectModel(key || null)}
      disabled={isModelLoading || isEmpty}
      renderValue={(key) => (key ? nameOf(key) : byDefault)}
      help={
        <>
          {isEmpty && !isModelLoading && (
            <FormHelperText>{translate('prompts.tweakerDialog.noModels')}</FormHelperText>
          )}
          {modelError && <FormHelperText error>{modelError}</FormHelperText>}
        </>
      }
    >
      {[
        <MenuItem key="default" value="">
          <ListItemText
            primary={byDefault}
            secondary={translate('prompts.tweakerDialog.useProviderDefaultDescription')}
          />
        </MenuItem>,
        ...modelOptions.map((option) => (
          <MenuItem key={option.key} value={option.key}>
            <ListItemText primary={option.modelName} secondary={connectionCaption(option)} />
          </MenuItem>
        )),
      ]}
    </LabeledSelect>
  );
}

function ReasoningSelect(props: TweakerFooterProps & { reasoningControl: ReasoningCapability }) {
  const { reasoningControl, reasoningEffort, onReasoningEffortChange } = props;
  const translate = useTranslate();
  return (
    <LabeledSelect
      label={translate('prompts.tweakerDialog.reasoning_title')}
      value={chooseReasoningEffort(reasoningControl, reasoningEffort) ?? ''}
      onChange={(effort) => onReasoningEffortChange(effort as ReasoningEffort)}
    >
      {reasoningControl.allowedOptions.map((effort) => (
        <MenuItem key={effort} value={effort}>
          {reasoningEffortLabel(translate, effort)}
        </MenuItem>
      ))}
    </LabeledSelect>
  );
}

interface LabeledSelectProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  disabled?: boolean;
  renderValue?: (value: string) => string;
  help?: ReactNode;
  children: ReactNode;
}

function LabeledSelect({ label, value, onChange, renderValue, help, ...select }: LabeledSelectProps) {
  const id = useId();
  return (
    <FormControl margin="none" sx={{ flex: '1 1 160px', maxWidth: 300 }}>
      <InputLabel id={id} shrink>
        {label}
      </InputLabel>
      <Select
        {...select}
        labelId={id}
        label={label}
        notched
        displayEmpty
        value={value}
        renderValue={renderValue}
        onChange={({ target }) => onChange(target.value)}
      />
      {help}
    </FormControl>
  );
}
