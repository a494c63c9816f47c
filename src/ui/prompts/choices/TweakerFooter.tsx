/*
 * Renders the row in which the writer picks a model and a reasoning effort and starts the
 * generation. It keeps no state of its own: the current values come in as props, and a choice goes
 * back through `onSelectModel` or `onReasoningEffortChange`. While models load, a spinner stands
 * beside the selects. Once loading is over and no provider is enabled, a hint replaces the row,
 * with a button that announces the event for the provider dialog.
 */
import PlayArrow from '@mui/icons-material/PlayArrow';
import { Box, Button, CircularProgress, ListItemText, MenuItem, TextField, Typography } from '@mui/material';
import { chooseReasoningEffort } from '#shared/models/reasoning';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { useTexts } from '../../i18n/use-texts';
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
  const translate = useTexts();
  // Compared with `false`, since null means that the connections are not known yet. With null, or
  // while models load, the normal row stays, so that the hint does not flash up too early.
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
  const text = useTexts('prompts.tweakerDialog');
  return (
    <Box sx={{ ...footer, alignItems: 'center' }}>
      <Typography variant="body2" sx={{ flex: '1 1 240px' }}>
        {text('noProviders')}
      </Typography>
      <Button variant="outlined" onClick={() => announce('tamberlyn:open-llm-providers-dialog')}>
        {text('manageProviders_action_command')}
      </Button>
    </Box>
  );
}

function ModelSelect(props: TweakerFooterProps) {
  const { modelOptions, selectedModelKey, onSelectModel, isModelLoading, modelError } = props;
  const text = useTexts('prompts.tweakerDialog');
  const defaultName = text('useProviderDefault_action_command');
  // The closed select names the connection too, which tells apart models of the same name. A key
  // that is not among the options, for instance while they are still empty, is shown as it is.
  const nameOf = (key: unknown) => {
    const option = modelOptions.find((option) => option.key === key);
    return option ? `${option.modelName} (${option.connectionName})` : String(key);
  };
  const isEmpty = modelOptions.length === 0;
  // Null is turned into the empty string for the select, and back into null on a change.
  // `displayEmpty` is needed for `renderValue` to run with the empty string. Without it, the
  // default would look like a blank field.
  return (
    <TextField
      select
      margin="none"
      label={text('model_title')}
      value={selectedModelKey ?? ''}
      onChange={({ target }) => onSelectModel(target.value || null)}
      disabled={isModelLoading || isEmpty}
      error={Boolean(modelError)}
      helperText={[isEmpty && !isModelLoading && text('noModels'), modelError].filter(Boolean).join(' ')}
      slotProps={{
        select: { displayEmpty: true, renderValue: (key) => (key ? nameOf(key) : defaultName) },
      }}
      sx={selectSize}
    >
      <MenuItem value="">
        <ListItemText primary={defaultName} secondary={text('useProviderDefaultDescription')} />
      </MenuItem>
      {modelOptions.map((option) => (
        <MenuItem key={option.key} value={option.key}>
          <ListItemText primary={option.modelName} secondary={connectionCaption(option)} />
        </MenuItem>
      ))}
    </TextField>
  );
}

/**
 * The shown value is derived from the capability and the preferred effort and is not written back:
 * the callback runs only when the writer picks an entry. If nothing can be derived, the select is
 * blank. The type excludes a null control, so the footer must check for one before it renders
 * this.
 */
function ReasoningSelect(props: TweakerFooterProps & { reasoningControl: ReasoningCapability }) {
  const { reasoningControl, reasoningEffort, onReasoningEffortChange } = props;
  const translate = useTexts();
  return (
    <TextField
      select
      margin="none"
      label={translate('prompts.tweakerDialog.reasoning_title')}
      value={chooseReasoningEffort(reasoningControl, reasoningEffort) ?? ''}
      onChange={({ target }) => onReasoningEffortChange(target.value as ReasoningEffort)}
      sx={selectSize}
    >
      {reasoningControl.allowedOptions.map((effort) => (
        <MenuItem key={effort} value={effort}>
          {reasoningEffortLabel(translate, effort)}
        </MenuItem>
      ))}
    </TextField>
  );
}

const selectSize = { flex: '1 1 160px', maxWidth: 300 };
