/*
 * Draws the form for one input: name, description, switches, type and the settings of that type.
 * It holds no state; each control calls `onChange` with just the fields that changed, and the
 * parent merges them and passes the new input down. That merge is shallow, so `TypeSettings` first
 * merges a changed setting into the existing settings and then reports the whole object. The text
 * fields share the focus handlers, while the switches and type buttons change the input in one
 * step and do without them.
 */
import { Checkbox, FormControlLabel, Stack, Switch, TextField } from '@mui/material';
import { type PromptInput, PromptInputType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { LabeledField } from '../../kit/fields/LabeledField';
import { settingsOf } from '../input-settings';
import { ContentSelectionSettingsEditor } from './ContentSelectionSettingsEditor';
import { CustomContentSettingsEditor } from './CustomContentSettingsEditor';

interface PromptInputFieldsProps {
  input: PromptInput;
  onChange: (fields: Partial<PromptInput>) => void;
  /** Event handlers for the text fields. All changes between focus and blur are one undo step. */
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  hasDuplicateName: boolean;
  isReadOnly: boolean;
}

/**
 * Maps fields of the input to the keys of their labels, in the order shown. Each key has to be a
 * boolean field, as it is used both to read the input and to report the change. `allowMultiple` is
 * locked for a checkbox, and choosing that type also sets it to false, so the locked switch cannot
 * be stuck on.
 */
const switches = {
  allowMultiple: 'allowMultipleOptions',
  required: 'mustBeFilledOut',
  showInTweakerOnly: 'onlyShowInGenerateText_action_behavior',
} as const;

/**
 * Needs an entry for each value of `PromptInputType`, because the type buttons look up their
 * labels here.
 */
const typeNames = {
  checkbox: 'checkbox',
  custom_content: 'customContent',
  content_selection: 'contentSelection',
} as const;

export function PromptInputFields(props: PromptInputFieldsProps) {
  const { input, onChange, focusHandlers, hasDuplicateName, isReadOnly } = props;
  const text = useTexts('prompts.inputEditor');
  // Blank names are not reported as duplicates: with `hasDuplicateName` set and the name `'  '`,
  // the trimmed text is empty and no error shows.
  const isTaken = hasDuplicateName && Boolean(input.name.trim());
  return (
    <Stack sx={{ gap: 2 }}>
      <LabeledField source={`${input.id}-name`} staticLabel={text('name')}>
        <TextField
          margin="none"
          id={`${input.id}-name`}
          value={input.name}
          disabled={isReadOnly}
          onChange={(event) => onChange({ name: event.target.value })}
          error={isTaken}
          helperText={isTaken && text('duplicateName')}
          {...focusHandlers}
        />
      </LabeledField>
      <LabeledField source={`${input.id}-description`} staticLabel={text('description')}>
        <TextField
          margin="none"
          id={`${input.id}-description`}
          multiline
          minRows={2}
          value={input.description ?? ''}
          disabled={isReadOnly}
          onChange={(event) => onChange({ description: event.target.value })}
          {...focusHandlers}
        />
      </LabeledField>
      <Stack>
        {Object.entries(switches).map(([field, label]) => (
          <FormControlLabel
            key={field}
            label={text(label)}
            control={
              <Switch
                size="small"
                checked={input[field as keyof typeof switches]}
                disabled={isReadOnly || (field === 'allowMultiple' && input.type === 'checkbox')}
                onChange={(event) => onChange({ [field]: event.target.checked })}
                sx={{ mx: 1 }}
              />
            }
          />
        ))}
      </Stack>
      <LabeledField source={`${input.id}-type`} staticLabel={text('inputType')}>
        <ChoiceButtons
          options={PromptInputType.options}
          labelOf={(type) => text(typeNames[type])}
          value={input.type}
          disabled={isReadOnly}
          onChange={(type) => onChange({ type, ...(type === 'checkbox' && { allowMultiple: false }) })}
          aria-label={text('inputType')}
          sx={{ flexWrap: 'wrap' }}
        />
      </LabeledField>
      <TypeSettings {...props} />
    </Stack>
  );
}

function TypeSettings({ input, onChange, focusHandlers, isReadOnly }: PromptInputFieldsProps) {
  // Keeps the settings that are not being changed: `{ placeholder: 'mild', defaultValue: 'dry' }`
  // with the change `{ defaultValue: null }` still has its placeholder. It spreads the raw
  // settings of the input, so values entered for another type survive a switch of type. Missing
  // settings spread to nothing.
  const changeSettings = (some: object) =>
    onChange({ settings: { ...(input.settings as object | undefined), ...some } });
  switch (input.type) {
    case 'custom_content':
      return (
        <CustomContentSettingsEditor
          settings={settingsOf('custom_content', input)}
          onChange={changeSettings}
          focusHandlers={focusHandlers}
          allowMultiple={input.allowMultiple}
          isReadOnly={isReadOnly}
        />
      );
    case 'content_selection':
      return (
        <ContentSelectionSettingsEditor
          settings={settingsOf('content_selection', input)}
          onChange={changeSettings}
          focusHandlers={focusHandlers}
          isReadOnly={isReadOnly}
        />
      );
    // A ticked box is stored as true and an unticked one as null, not false, which is also what
    // `withAllowedDefault` produces. The strict comparison keeps a text left over from another
    // type from showing as a tick.
    case 'checkbox':
      return (
        <CheckboxPreview
          name={input.name}
          isTicked={settingsOf('checkbox', input).defaultValue === true}
          onChange={(isTicked) => changeSettings({ defaultValue: isTicked || null })}
          isReadOnly={isReadOnly}
        />
      );
  }
}

interface CheckboxPreviewProps {
  name: string;
  isTicked: boolean;
  onChange: (isTicked: boolean) => void;
  isReadOnly: boolean;
}

/**
 * This is more than a picture of the input: ticking the box here sets the default value. The name
 * of the input serves as its label, so it follows the name field above.
 */
function CheckboxPreview({ name, isTicked, onChange, isReadOnly }: CheckboxPreviewProps) {
  const text = useTexts('prompts.inputCheckboxSettings');
  return (
    <LabeledField
      source="checkbox-preview"
      staticLabel={text('previewLabel')}
      helperDescription={text('previewHelperText')}
    >
      <FormControlLabel
        control={
          <Checkbox
            checked={isTicked}
            disabled={isReadOnly}
            onChange={(event) => onChange(event.target.checked)}
          />
        }
        label={name}
      />
    </LabeledField>
  );
}
