/*
 * Shows a row for each number setting and one for streaming, with the less common settings folded
 * away. A row turns its switch and its typed text into a pair of `enabled` and `value`, which
 * `ModelSettingRows` puts under the row's key in a copy of `settings` and hands to `onChange`.
 * Typed numbers pass through `parseSetting` first, which moves them into the range of the field.
 * Nothing is saved here: the parent has to pass the new settings back for the rows to show them.
 */
import ExpandMore from '@mui/icons-material/ExpandMore';
import { Box, Button, Collapse, FormControlLabel, Switch, TextField, Typography } from '@mui/material';
import { type InputEvent, type ReactNode, useState } from 'react';
import type { PromptModel } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { useTextWithDefault } from '../../kit/fields/text-with-default';
import {
  generationSettingFields,
  parseSetting,
  type SamplingParameterField,
  samplingParameterFields,
} from './setting-fields';

type Settings = PromptModel['settings'];
/**
 * Taken from `temperature` for all number settings. They need the same shape, since one row
 * component serves them all.
 */
type NumberValue = NonNullable<Settings['temperature']>;

interface ModelSettingRowsProps {
  settings: Settings;
  onChange: (settings: Settings) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
}

/** Recommended settings for a model. They are stored with the prompt as information, and not sent with requests. */
export function ModelSettingRows({ settings, onChange, focusHandlers }: ModelSettingRowsProps) {
  const translate = useTexts();
  // Folding unmounts the advanced rows, so a row there that still waits for its number goes back
  // to its stored state.
  const [isAdvanced, setAdvanced] = useState(false);
  const row = (field: SamplingParameterField) => (
    <SettingRow
      key={field.key}
      field={field}
      setting={settings[field.key]}
      onChange={(setting) => onChange({ ...settings, [field.key]: setting })}
      focusHandlers={focusHandlers}
    />
  );
  return (
    <Box>
      <Typography variant="body2" color="text.secondary" sx={{ mb: 1 }}>
        {translate('prompts.modelSettings.notSent')}
      </Typography>
      {generationSettingFields.map(row)}
      <Button
        size="small"
        aria-expanded={isAdvanced}
        onClick={() => setAdvanced(!isAdvanced)}
        endIcon={<ExpandMore sx={{ transform: isAdvanced ? 'rotate(180deg)' : 'none' }} />}
      >
        {translate('prompts.modelEditor.advancedSettings')}
      </Button>
      <Collapse in={isAdvanced} unmountOnExit>
        {samplingParameterFields.map(row)}
        <StreamingRow
          setting={settings.streaming}
          onChange={(streaming) => onChange({ ...settings, streaming })}
        />
      </Collapse>
    </Box>
  );
}

interface SettingRowProps {
  field: SamplingParameterField;
  setting?: NumberValue;
  onChange: (setting: NumberValue) => void;
  focusHandlers: ModelSettingRowsProps['focusHandlers'];
}

/**
 * A row is off, on with a number, or on and waiting for a number. The last state is kept only in
 * the component, so switching on an empty setting reports nothing until a number is typed.
 */
function SettingRow({
  field,
  setting = { enabled: false, value: null },
  onChange,
  focusHandlers,
}: SettingRowProps) {
  const translate = useTexts();
  /** Whether the setting was switched on without a number. It is saved only when a number is entered. */
  const [needsNumber, setNeedsNumber] = useState(false);
  const isEnabled = needsNumber || setting.enabled;
  const label = translate(`prompts.modelSettings.${field.key}.label`);

  // With a stored 0.7, the switch reports 0.7 again with `enabled` reversed. Without a number it
  // only starts or ends the waiting. If a stored 0.7 was cleared from the field, the row counts as
  // on, so the switch reports 0.7 as disabled and ends the waiting.
  const toggle = () => {
    if (setting.value != null) onChange({ ...setting, enabled: !isEnabled });
    setNeedsNumber(!isEnabled && setting.value == null);
  };
  // While the row waits, the text passed in is empty, or else a field that was just cleared would
  // get its stored number back.
  const text = useTextWithDefault(needsNumber ? '' : String(setting.value ?? ''), (typed) => {
    const value = parseSetting(field, typed);
    // Text that is not a number changes nothing, not even the waiting state.
    if (value === undefined) return;
    setNeedsNumber(value === null);
    // A cleared field is not reported, so the last number stays stored until another is typed. For
    // the temperature, a typed 5 is reported as 2, its maximum.
    if (value !== null) onChange({ enabled: true, value });
  });
  return (
    <Row
      label={label}
      hint={translate(`prompts.modelSettings.${needsNumber ? 'needsNumber' : `${field.key}.hint`}`)}
      isEnabled={isEnabled}
      onToggle={toggle}
    >
      <TextField
        {...text}
        onFocus={focusHandlers.onFocus}
        onBlur={() => {
          // Replaces the `onBlur` from `text`, which therefore has to be called first.
          text.onBlur();
          focusHandlers.onBlur();
        }}
        onBeforeInput={(event) => insertNumber(event, field)}
        size="small"
        type="number"
        disabled={!isEnabled}
        error={needsNumber}
        slotProps={{
          htmlInput: { 'aria-label': label, min: field.min, max: field.max, step: field.step ?? 0.1 },
        }}
      />
    </Row>
  );
}

/**
 * A comma is the decimal sign in Ukrainian. On an English system the browser drops it, and 0,7 would become 7. In a whole
 * number, commas and points only separate the thousands.
 */
function insertNumber(event: InputEvent<HTMLDivElement>, { isInteger }: SamplingParameterField) {
  // In the temperature, a comma becomes a point. In `maxTokens`, 4,096 becomes 4096.
  const number = event.data.replace(/[.,]/g, isInteger ? '' : '.');
  // Digits, and a point in a decimal field, stay the same and are left to the browser.
  if (number === event.data) return;
  event.preventDefault();
  // Inserts at the cursor and raises a normal input event, so the change handler of the field
  // still runs. If this raises the event before input again, the check above ends it, as nothing
  // is left to replace.
  document.execCommand('insertText', false, number);
}

interface RowProps {
  label: string;
  hint: string;
  isEnabled: boolean;
  onToggle: () => void;
  /** The control for the value. */
  children: ReactNode;
}

const Row = ({ label, hint, isEnabled, onToggle, children }: RowProps) => (
  <Box sx={settingRow}>
    <FormControlLabel
      control={<Switch size="small" checked={isEnabled} onChange={onToggle} />}
      label={label}
      slotProps={{ typography: { variant: 'body2' } }}
    />
    {children}
    <Typography variant="caption" color="text.secondary">
      {hint}
    </Typography>
  </Box>
);

/**
 * On a narrow screen, the switch and the control share a line and the hint takes the whole next
 * one. From `sm` on, all three stand side by side. The hint is found as the last child, so it has
 * to stay last in `Row`.
 */
const settingRow = {
  display: 'grid',
  gridTemplateColumns: { xs: '1fr 100px', sm: '180px 100px 1fr' },
  alignItems: 'center',
  columnGap: 2,
  py: 0.75,
  '& .MuiFormControlLabel-root': { ml: -0.5 },
  '& > :last-child': { gridColumn: { xs: '1 / -1', sm: 'auto' } },
} as const;

interface StreamingRowProps {
  setting: Settings['streaming'];
  onChange: (setting: NonNullable<Settings['streaming']>) => void;
}

/**
 * The first switch tells whether streaming is recommended at all, the second whether it should be
 * on or off. A missing setting becomes enabled with the value true at the first click.
 */
function StreamingRow({ setting = { enabled: false, value: true }, onChange }: StreamingRowProps) {
  const translate = useTexts();
  const label = translate('prompts.modelEditor.streamingLabel');
  // The default above only covers a missing setting. A stored one may still have null as its
  // value.
  const value = setting.value ?? true;
  return (
    <Row
      label={label}
      hint={translate('prompts.modelEditor.streamingHelperText', { context: 'action_instruction' })}
      isEnabled={setting.enabled}
      onToggle={() => onChange({ enabled: !setting.enabled, value })}
    >
      <Switch
        size="small"
        checked={value}
        disabled={!setting.enabled}
        onChange={() => onChange({ enabled: true, value: !value })}
        slotProps={{ input: { 'aria-label': label } }}
      />
    </Row>
  );
}
