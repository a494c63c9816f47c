/*
 * Edits an input that takes a typed text, a choice among options, or both, together with its
 * default value. Each control sends only the field it changes through `onChange`. The default
 * value has one field for both sources: a string that matches an option's id is shown as a chosen
 * option, another string as typed text. The editor and the read-only summary both read it through
 * `allowedDefault`, which also gets `allowMultiple`, so they show the same default.
 */
import { Box, Button, Stack, TextField, ToggleButton, ToggleButtonGroup, Typography } from '@mui/material';
import { useId } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { useTextWithDefault } from '../../kit/fields/text-with-default';
import type { CustomContentSettings } from '../input-settings';
import { allowedDefault } from './default-value';
import { FoldingSection } from './FoldingSection';
import { PromptDropdownOptionsManager } from './PromptDropdownOptionsManager';
import { SettingsSummary } from './SettingsSummary';

interface CustomContentSettingsEditorProps {
  settings: CustomContentSettings;
  /**
   * Receives a patch with just the changed fields, not the whole settings. The caller has to merge
   * it, or the other settings would be lost.
   */
  onChange: (settings: Partial<CustomContentSettings>) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  allowMultiple: boolean;
  isReadOnly: boolean;
}

/** The settings of an input for a text, for one of several options, or for both. */
export function CustomContentSettingsEditor(props: CustomContentSettingsEditorProps) {
  const { settings, onChange, focusHandlers, isReadOnly } = props;
  const { allowCustom = false, allowDropdown = false, options = [], placeholder = '' } = settings;
  const translate = useTexts();
  const id = useId();
  const text = useTexts('prompts.inputCustomContentSettings');
  // Stays below the hooks, since leaving earlier on some renders would change how many of them
  // React sees.
  if (isReadOnly) return <Summary {...props} />;
  return (
    <Stack>
      <FoldingSection
        isOpenAtFirst
        title={text('text')}
        toggle={{
          label: translate('prompts.inputEditor.allowCustomInput_action_behavior'),
          isOn: allowCustom,
          // Only the flag changes, so the placeholder survives switching the text off.
          onChange: (isOn) => onChange({ allowCustom: isOn }),
        }}
      >
        <LabeledField
          source={id}
          staticLabel={text('placeholder')}
          helperDescription={text('placeholderHelperText')}
        >
          <TextField
            margin="none"
            id={id}
            placeholder={text('placeholderExample')}
            value={placeholder}
            onChange={(event) => onChange({ placeholder: event.target.value })}
            {...focusHandlers}
          />
        </LabeledField>
      </FoldingSection>
      <FoldingSection
        title={
          <>
            {text('dropdown')}
            <Typography component="span" variant="body2" color="text.secondary" sx={{ ml: 'auto' }}>
              {text('option', { smart_count: options.length })}
            </Typography>
          </>
        }
        toggle={{
          label: translate('prompts.inputEditor.allowDropdownOptions'),
          isOn: allowDropdown,
          // The options stay stored when the dropdown is off. Their manager is merely disabled,
          // and the title still counts them.
          onChange: (isOn) => onChange({ allowDropdown: isOn }),
        }}
      >
        <Typography variant="subtitle2">{text('dropdownOptions')}</Typography>
        <Typography variant="body2" color="text.secondary" sx={{ mb: 1 }}>
          {text('dropdownOptionsHelperText')}
        </Typography>
        <PromptDropdownOptionsManager
          options={options}
          onChange={(changed) => onChange({ options: changed })}
          focusHandlers={focusHandlers}
          disabled={!allowDropdown}
        />
      </FoldingSection>
      {(allowCustom || (allowDropdown && options.length > 0)) && <DefaultValue {...props} />}
    </Stack>
  );
}

/** The value that is used when the writer leaves the input empty. */
function DefaultValue({
  settings,
  onChange,
  focusHandlers,
  allowMultiple,
}: CustomContentSettingsEditorProps) {
  const { allowCustom, allowDropdown, options = [], placeholder } = settings;
  const translate = useTexts();
  const text = useTexts('prompts.inputCustomContentSettings');
  // `undefined` becomes `null`, so one comparison tells whether there is a default to clear, and
  // the exclusive button group gets `null` for no choice.
  const value = allowedDefault(settings, allowMultiple) ?? null;
  const isOption = (chosen: unknown) => options.some(({ id }) => id === chosen);
  // The field shows only a default that is typed text. For a chosen option or a list of ids it
  // stays empty, as the writer would otherwise see raw ids. Emptying the field stores `null`, not
  // an empty string.
  const typed = useTextWithDefault(typeof value === 'string' && !isOption(value) ? value : '', (written) =>
    onChange({ defaultValue: written || null }),
  );
  // The button group needs a list when several options may be chosen and a single value otherwise.
  // `[value ?? []].flat()` makes that list: `null` gives `[]`, `'a'` gives `['a']`, and `['a',
  // 'b']` stays as it is.
  const hasOptions = allowDropdown && options.length > 0;
  return (
    <LabeledField
      source="default-value"
      staticLabel={text('defaultLabel')}
      helperDescription={text('defaultHelper')}
      sx={{ mt: 1 }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        {hasOptions && (
          <ToggleButtonGroup
            size="small"
            exclusive={!allowMultiple}
            value={allowMultiple ? [value ?? []].flat() : value}
            onChange={(_, defaultValue) => onChange({ defaultValue })}
            aria-label={text('defaultLabel')}
            sx={{ flexWrap: 'wrap' }}
          >
            {options.map(({ id, label }) => (
              <ToggleButton key={id} value={id} sx={{ py: 0.5 }}>
                {label || translate('prompts.dropdownOptionsManager.untitledOption')}
              </ToggleButton>
            ))}
          </ToggleButtonGroup>
        )}
        {hasOptions && allowCustom && (
          <Typography variant="body2" color="text.secondary">
            {text('defaultOr')}
          </Typography>
        )}
        {allowCustom && (
          <TextField
            margin="none"
            {...typed}
            onFocus={focusHandlers.onFocus}
            onBlur={() => {
              // This handler replaces the `onBlur` that was spread in from `typed`, so that one
              // has to be called here or it would not run at all.
              typed.onBlur();
              focusHandlers.onBlur();
            }}
            placeholder={placeholder}
            slotProps={{ htmlInput: { 'aria-label': text('defaultLabel') } }}
            sx={{ flex: '1 1 200px' }}
          />
        )}
        <Button size="small" disabled={value === null} onClick={() => onChange({ defaultValue: null })}>
          {text('defaultClear_action_command')}
        </Button>
      </Box>
    </LabeledField>
  );
}

function Summary({ settings, allowMultiple }: CustomContentSettingsEditorProps) {
  const { allowCustom, allowDropdown, options = [], placeholder } = settings;
  const translate = useTexts();
  const text = useTexts('prompts.inputCustomContentSettings');
  const isOff = (name: string) => `${text(name)}: ${translate('ra.boolean.false')}`;
  // Turns an option's id into its label. A value that matches no option is typed text and is shown
  // as it is.
  const labelOf = (value: string) => options.find(({ id }) => id === value)?.label ?? value;
  // Brings no default, one value and several values into one list. Without a default it is empty,
  // and joining it below gives an empty text.
  const byDefault = [allowedDefault(settings, allowMultiple) ?? []].flat();
  return (
    <SettingsSummary
      title={translate('prompts.inputEditor.customContentSettings')}
      chips={[
        allowCustom ? translate('prompts.inputEditor.allowCustomInput_action_behavior') : isOff('text'),
        allowDropdown ? translate('prompts.inputEditor.allowDropdownOptions') : isOff('dropdown'),
      ]}
      details={options.map(({ label }) => label)}
      texts={{
        [text('placeholder')]: placeholder,
        [text('defaultLabel')]: byDefault.map(labelOf).join(', '),
      }}
    />
  );
}
