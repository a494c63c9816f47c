import { Stack } from '@mui/material';
import { LabeledField } from '../../kit/fields/LabeledField';
import { optionsOf, settingsOf } from '../input-settings';
import {
  CheckboxField,
  ContentField,
  FreeText,
  type InputFieldProps,
  OptionButtons,
  OptionsOrText,
} from './InputFields';
import { resolvePromptInputValue, sortByPosition } from './input-values';
import type { PromptInputsProps } from './PromptInputsInline';

/** The inputs of a prompt that have too little room in the generation control, such as long texts. */
export function PromptInputTweaker({ inputs, values, onValueChange }: PromptInputsProps) {
  return (
    <Stack sx={{ gap: 3, alignItems: 'stretch' }}>
      {sortByPosition(inputs).map((input) => (
        <TweakedInput
          key={input.id}
          input={input}
          value={resolvePromptInputValue(input, values)}
          onChange={(value) => onValueChange(input.id, value)}
        />
      ))}
    </Stack>
  );
}

function TweakedInput(field: InputFieldProps) {
  const { input } = field;
  if (input.type === 'checkbox') return <CheckboxField {...field} />;
  const control = input.type === 'content_selection' ? <ContentField {...field} /> : textOrOptions(field);
  return (
    control && (
      <LabeledField source={input.id} staticLabel={input.name} helperDescription={input.description}>
        {control}
      </LabeledField>
    )
  );
}

function textOrOptions(field: InputFieldProps) {
  const { allowCustom, allowDropdown } = settingsOf('custom_content', field.input);
  if (allowCustom) return allowDropdown ? <OptionsOrText {...field} /> : <FreeText {...field} rows={3} />;
  // Options without a custom text are shown in the generation control, unless the prompt wants them only here.
  const isOnlyHere = field.input.showInTweakerOnly && optionsOf(field.input).length > 0;
  return isOnlyHere ? <OptionButtons {...field} /> : null;
}
