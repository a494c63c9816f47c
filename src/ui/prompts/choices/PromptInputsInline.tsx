/*
 * Lays out the inputs of a prompt in a wrapping row and picks a control for each one from its type
 * and settings. Values are resolved from the caller's map, and a change goes back to the caller
 * with the input's id, so nothing is stored here. Whether `onOpenTweaker` is given decides how
 * custom text is entered: with it, a button leads to the dialog; without it, the text fields stand
 * in the row.
 */
import Edit from '@mui/icons-material/EditOutlined';
import { Box, Button, IconButton } from '@mui/material';
import type { PromptInput } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { Tooltip } from '../../kit/look/Tooltip';
import { optionsOf, settingsOf } from '../input-settings';
import {
  CheckboxField,
  ContentField,
  FreeText,
  type InputFieldProps,
  OptionButtons,
  OptionsOrText,
  wrappingRowSx,
} from './InputFields';
import {
  freeTextOf,
  type PromptInputValues,
  resolvePromptInputValue,
  sortByPosition,
  summarizePromptInputValue,
} from './input-values';

export interface PromptInputsProps {
  inputs: PromptInput[];
  values: PromptInputValues;
  onValueChange: (inputId: string, value: unknown) => void;
}

interface PromptInputsInlineProps extends PromptInputsProps {
  /** Opens the dialog in which long texts are entered. Without it, they are entered here. */
  onOpenTweaker?: () => void;
}

/** The inputs of the selected prompt, inside a generation control. */
export function PromptInputsInline({
  inputs,
  values,
  onValueChange,
  onOpenTweaker,
}: PromptInputsInlineProps) {
  // Inputs marked `showInTweakerOnly` are left out only when there is a dialog to hold them.
  // Without `onOpenTweaker` they stay in the row, because the writer could not reach them from
  // here otherwise.
  const shownInputs = sortByPosition(inputs).filter((input) => !(onOpenTweaker && input.showInTweakerOnly));
  if (shownInputs.length === 0) return null;
  return (
    <Box sx={{ ...wrappingRowSx, gap: 1.5, alignItems: onOpenTweaker ? 'center' : 'flex-end' }}>
      {shownInputs.map((input) => (
        <InlineInput
          key={input.id}
          input={input}
          value={resolvePromptInputValue(input, values)}
          onChange={(value) => onValueChange(input.id, value)}
          onOpenTweaker={onOpenTweaker}
        />
      ))}
    </Box>
  );
}

function InlineInput({ onOpenTweaker, ...field }: InputFieldProps & { onOpenTweaker?: () => void }) {
  const { input, value } = field;
  if (input.type === 'checkbox') return <CheckboxField {...field} />;
  if (input.type === 'content_selection') return <ContentField {...field} />;

  const { allowCustom, allowDropdown } = settingsOf('custom_content', input);
  // Fixed options need no dialog. With an empty list of options the expression is `false`, and
  // React draws nothing for this input.
  if (!allowCustom) return optionsOf(input).length > 0 && <OptionButtons {...field} />;
  if (onOpenTweaker) {
    // With custom text only, the button shows a summary of the value. The input's name replaces a
    // summary that is null or undefined, but not an empty one, which gives the icon button
    // instead.
    if (!allowDropdown) {
      return (
        <TweakButton text={summarizePromptInputValue(input, value) ?? input.name} onClick={onOpenTweaker} />
      );
    }
    // The options can be picked right here, so the button carries just the free text and shrinks
    // to a pencil icon when there is none.
    return (
      <Box sx={wrappingRowSx}>
        <OptionButtons {...field} />
        <TweakButton text={freeTextOf(input, value)} onClick={onOpenTweaker} />
      </Box>
    );
  }
  return (
    <LabeledField
      source={input.id}
      staticLabel={input.name}
      helperDescription={allowDropdown ? undefined : input.description}
      sx={{ flex: '1 1 260px' }}
    >
      {allowDropdown ? <OptionsOrText {...field} /> : <FreeText {...field} rows={1} />}
    </LabeledField>
  );
}

/** Opens the dialog in which the text is entered. */
function TweakButton({ text, onClick }: { text: string; onClick: () => void }) {
  const hint = useTexts()('prompts.inputsRenderer.enterCustomValue');
  if (!text) {
    return (
      <Tooltip title={hint}>
        <IconButton size="small" onClick={onClick}>
          <Edit fontSize="small" />
        </IconButton>
      </Tooltip>
    );
  }
  return (
    <Button size="small" variant="outlined" startIcon={<Edit />} onClick={onClick} sx={{ height: 32 }}>
      <Box
        component="span"
        sx={{ maxWidth: 150, overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' }}
      >
        {text}
      </Box>
    </Button>
  );
}
