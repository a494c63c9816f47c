/*
 * Offers one controlled field for each way to fill in an input: option buttons, free text, both
 * together, a checkbox and a selection of story parts. The fields get a value of unknown type, and
 * each brings it into the form that it can show. Changes go to `onChange` as a complete new value
 * and not as a difference. Where options and free text stand side by side they write to the same
 * value, so the one replaces the other.
 */
import {
  Box,
  Checkbox,
  FormControlLabel,
  FormHelperText,
  TextField,
  type Theme,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
} from '@mui/material';
import type { PromptInput } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { useTextWithDefault } from '../../kit/fields/text-with-default';
import { colorPalette } from '../../kit/look/label-colors';
import { optionsOf, type PromptDropdownOption, settingsOf } from '../input-settings';
import { ContentSelectionChip } from './ContentSelectionChip';
import { ContentSelectionMenu } from './ContentSelectionMenu';
import { contentItemsOf, freeTextOf, isSameItem } from './input-values';
import { useStoryContent } from './story-content';

/** The controls for the inputs of a prompt. `value` is the entered value, or else the default. */
export interface InputFieldProps {
  input: PromptInput;
  value: unknown;
  onChange: (value: unknown) => void;
}

/**
 * Toggles for the options of an input. With a single choice, `onChange` gets the id of the option,
 * or null when the chosen one is clicked again. With several it gets an array of ids.
 */
export function OptionButtons({ input, value, onChange }: InputFieldProps) {
  const translate = useTexts();
  /** Lengths such as "1,500 words", which the prompts of the library offer. */
  const inLanguageOfPage = (label: string) => {
    // "1,500 words" gives "1,500", then "1500" and the count 1500. A label such as "about 500
    // words" does not match and is shown as it is.
    const count = /^([\d,]+) words$/.exec(label)?.[1]?.replace(',', '');
    return count ? translate('editor.novelEditor.appBar.wordCount', { count: Number(count) }) : label;
  };
  // An input that also allows a custom text takes a single choice, even if it allows several.
  const isMultiple = input.allowMultiple && !settingsOf('custom_content', input).allowCustom;
  // A group with several choices needs an array: nothing becomes [], a single id "a" becomes
  // ["a"], and an array stays as it is. In a group with one choice the empty string stands for no
  // selection.
  const selectValue = isMultiple ? [value ?? []].flat() : (value ?? '');
  return (
    <ToggleButtonGroup
      size="small"
      exclusive={!isMultiple}
      value={selectValue}
      onChange={(_, next) => onChange(next)}
      aria-label={input.name}
      sx={{ flexWrap: 'wrap' }}
    >
      {optionsOf(input).map((option) => (
        <ToggleButton key={option.id} value={option.id} sx={optionSx(option)}>
          {inLanguageOfPage(option.label) || translate('prompts.dropdownOptionsManager.untitledOption')}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}

/**
 * Takes the option first and returns a function of the theme, which MUI calls, because the text
 * colour is mixed from both.
 */
const optionSx =
  ({ color }: PromptDropdownOption) =>
  (theme: Theme) => {
    // An option without a colour keeps the usual look of a toggle button.
    const shades = color ? colorPalette[color] : undefined;
    // The pure label colours are too pale for text.
    const textColor =
      shades && `color-mix(in srgb, ${shades.backgroundColor} 45%, ${theme.palette.text.primary})`;
    return {
      py: 0.5,
      textTransform: 'none',
      ...(shades && {
        color: textColor,
        // The tint alone is hard to see, most of all for a dark colour in dark mode.
        '&.Mui-selected, &.Mui-selected:hover': {
          color: textColor,
          backgroundColor: shades.tint,
          boxShadow: `inset 0 -3px ${textColor}`,
        },
      }),
    } as const;
  };

/**
 * A text field that starts with the given number of rows and grows with its text.
 */
export function FreeText({ input, value, onChange, rows }: InputFieldProps & { rows: number }) {
  const text = useTextWithDefault(freeTextOf(input, value), onChange);
  return (
    <TextField
      {...text}
      id={input.id}
      multiline
      minRows={rows}
      placeholder={settingsOf('custom_content', input).placeholder}
      slotProps={{ htmlInput: { 'aria-label': input.name } }}
    />
  );
}

/** A choice between the options and a custom text. */
export function OptionsOrText({ input, value, onChange }: InputFieldProps) {
  const translate = useTexts();
  const text = useTextWithDefault(freeTextOf(input, value), onChange);
  // The group of buttons already has the name of the input, so the text field beside it gets a
  // name of its own for screen readers.
  const name = translate('prompts.inputsRenderer.customValue', { name: input.name });
  return (
    <Box sx={wrappingRowSx}>
      <OptionButtons input={input} value={value} onChange={onChange} />
      <Typography variant="body2" color="text.secondary">
        {translate('prompts.tweaker.or')}
      </Typography>
      <TextField
        {...text}
        placeholder={settingsOf('custom_content', input).placeholder}
        slotProps={{ htmlInput: { 'aria-label': name } }}
        sx={{ minWidth: 120, flex: '0 1 200px' }}
      />
    </Box>
  );
}

/**
 * Only the value true counts as checked. Anything else, also a missing value, shows an empty box,
 * and the next click sends true.
 */
export const CheckboxField = ({ input, value, onChange }: InputFieldProps) => (
  <Box>
    <FormControlLabel
      control={<Checkbox size="small" checked={value === true} onChange={() => onChange(value !== true)} />}
      label={input.name}
      slotProps={{ typography: { sx: { fontSize: '0.875rem' } } }}
    />
    {input.description && <FormHelperText sx={{ mt: 0 }}>{input.description}</FormHelperText>}
  </Box>
);

/**
 * Shows the selected parts as chips, followed by the menu that changes the selection. Both work on
 * the same items, and deleting a chip sends the list without its item.
 */
export function ContentField({ input, value, onChange }: InputFieldProps) {
  const items = contentItemsOf(value);
  // Without items there is no chip to name, so the story is not requested.
  const story = useStoryContent({ enabled: items.length > 0 });
  return (
    <Box sx={wrappingRowSx}>
      {items.map((item) => (
        <ContentSelectionChip
          key={item.type + item.id}
          item={item}
          story={story}
          onDelete={() => onChange(items.filter((other) => !isSameItem(other, item)))}
        />
      ))}
      <ContentSelectionMenu input={input} value={items} onChange={onChange} />
    </Box>
  );
}

/**
 * Lets controls of different widths share a line and wrap when it is full.
 */
export const wrappingRowSx = { display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 } as const;
