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
import { useTranslate } from 'react-admin';
import type { PromptInput } from '#shared/records/prompts';
import { colorPalette } from '../../kit/label-colors';
import { useTypedText } from '../../kit/typed-text';
import { optionsOf, type PromptDropdownOption, settingsOf } from '../input-settings';
import { ContentSelectionChip } from './ContentSelectionChip';
import { ContentSelectionMenu } from './ContentSelectionMenu';
import { contentItemsOf, freeTextOf, isSameItem } from './input-values';
import { useStoryContent } from './story-content';

/** The controls with which the writer fills out what a prompt asks for. `value` is what the prompt would run with. */
export interface InputFieldProps {
  input: PromptInput;
  value: unknown;
  onChange: (value: unknown) => void;
}

export function OptionButtons({ input, value, onChange }: InputFieldProps) {
  const translate = useTranslate();
  const isMultiple = input.allowMultiple && !settingsOf('custom_content', input).allowCustom;
  const chosen = isMultiple ? [value ?? []].flat() : (value ?? '');
  return (
    <ToggleButtonGroup
      size="small"
      exclusive={!isMultiple}
      value={chosen}
      onChange={(_, next) => onChange(next)}
      aria-label={input.name}
      sx={{ flexWrap: 'wrap' }}
    >
      {optionsOf(input).map((option) => (
        <ToggleButton key={option.id} value={option.id} sx={optionSx(option)}>
          {option.label || translate('prompts.dropdownOptionsManager.untitledOption')}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}

const optionSx =
  ({ color }: PromptDropdownOption) =>
  (theme: Theme) => {
    const shades = color ? colorPalette[color] : undefined;
    // The pure colours are too pale for letters.
    const ink = shades && `color-mix(in srgb, ${shades.backgroundColor} 45%, ${theme.palette.text.primary})`;
    return {
      py: 0.5,
      textTransform: 'none',
      ...(shades && {
        color: ink,
        // The tint alone is hardly seen, of a dark colour on a dark page least of all.
        '&.Mui-selected, &.Mui-selected:hover': {
          color: ink,
          backgroundColor: shades.tint,
          boxShadow: `inset 0 -3px ${ink}`,
        },
      }),
    } as const;
  };

export function FreeText({ input, value, onChange, rows }: InputFieldProps & { rows: number }) {
  const text = useTypedText(freeTextOf(input, value), onChange);
  return (
    <TextField
      {...text}
      id={input.id}
      size="small"
      fullWidth
      multiline
      minRows={rows}
      placeholder={settingsOf('custom_content', input).placeholder}
      slotProps={{ htmlInput: { 'aria-label': input.name } }}
    />
  );
}

/** One of the options, or a text of the writer's own. */
export function OptionsOrText({ input, value, onChange }: InputFieldProps) {
  const translate = useTranslate();
  const text = useTypedText(freeTextOf(input, value), onChange);
  const name = translate('prompts.inputsRenderer.customValue', { name: input.name });
  return (
    <Box sx={wrappingRow}>
      <OptionButtons input={input} value={value} onChange={onChange} />
      <Typography variant="body2" color="text.secondary">
        {translate('prompts.tweaker.or')}
      </Typography>
      <TextField
        {...text}
        size="small"
        placeholder={settingsOf('custom_content', input).placeholder}
        slotProps={{ htmlInput: { 'aria-label': name } }}
        sx={{ minWidth: 120, flex: '0 1 200px' }}
      />
    </Box>
  );
}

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

export function ContentField({ input, value, onChange }: InputFieldProps) {
  const items = contentItemsOf(value);
  const story = useStoryContent({ enabled: items.length > 0 });
  return (
    <Box sx={wrappingRow}>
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

export const wrappingRow = { display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 } as const;
