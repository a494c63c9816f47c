/*
 * Lets the writer set the font, size, spacing, indent and alignment of the manuscript, and whether
 * the cursor position is remembered. The fields with a list of options share useField, which joins
 * the options, their labels, the current value and the function for a new choice. All of them but
 * the font draw their options as small samples. There is no button for saving: a choice goes
 * straight to updateSettings, and the fields read their values from the same hook.
 */
import FormatAlignJustify from '@mui/icons-material/FormatAlignJustify';
import FormatAlignLeft from '@mui/icons-material/FormatAlignLeft';
import UnfoldMore from '@mui/icons-material/UnfoldMore';
import {
  Alert,
  Box,
  Button,
  Divider,
  FormControlLabel,
  FormLabel,
  MenuItem,
  type PopoverProps,
  Select,
  Stack,
  Switch,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
} from '@mui/material';
import type { ReactNode } from 'react';
import { useFormatSettings } from '../editor/format-settings';
import { MANUSCRIPT_FONT_FAMILIES } from '../editor/manuscript-styles';
import { useTexts } from '../i18n/use-texts';
import { ToolPopover } from '../kit/bars/ToolPopover';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { defaultFormatSettings, type FormatField, formatOptions } from './format-options';

/** The settings for the typography of the manuscript. */
export function FormatSettingsPopover(popover: Pick<PopoverProps, 'anchorEl' | 'open' | 'onClose'>) {
  const text = useTexts('novels.format.popover');
  return (
    <ToolPopover {...popover} title={text('title')} width={{ xs: 360, md: 640 }}>
      <Typography variant="body2" color="text.secondary">
        {text('description')}
      </Typography>
      <UnreadSettings />
      <Divider sx={{ my: 2 }} />
      <Box sx={{ display: 'grid', gap: 3, gridTemplateColumns: { xs: '1fr', md: '1fr 1fr' } }}>
        <Stack spacing={2}>
          <FontField />
          <ToggleField field="textSize" sample={TextSizeSample} />
          <ToggleField field="lineHeight" sample={LineHeightSample} />
        </Stack>
        <Stack spacing={2}>
          <ToggleField field="textIndent" sample={IndentSample} />
          <Divider />
          <ToggleField field="paragraphSpacing" sample={SpacingSample} />
          <ToggleField field="textAlign" sample={AlignSample} />
          <Divider />
          <RememberField />
        </Stack>
      </Box>
    </ToolPopover>
  );
}

/** The warning that the stored settings could not be read. Until they are, no choice is saved. */
function UnreadSettings() {
  const translate = useTexts();
  // The preferences are read here just for their error and for another try. The warning goes away
  // once the error is gone.
  const { error, refetch } = useNovelPreferences(useOpenNovelId());
  if (!error) return null;
  return (
    <Alert
      severity="warning"
      sx={{ mt: 2 }}
      action={
        <Button color="inherit" onClick={() => refetch()}>
          {translate('ai.generationControls.retry')}
        </Button>
      }
    >
      {translate('novels.format.popover.couldNotLoad')}
    </Alert>
  );
}

/**
 * The visible label is not tied to the control inside it. The select and the toggle groups
 * therefore repeat the text as their aria-label.
 */
function Field({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Box>
      <FormLabel sx={{ mb: 0.75 }}>{label}</FormLabel>
      {children}
    </Box>
  );
}

/**
 * Reads one setting and prepares it for a select or a toggle group. A stored value that is missing
 * or not among the options shows as the default, but this default is not written back. The stored
 * value changes only when the writer chooses something.
 */
function useField(field: FormatField) {
  const text = useTexts('novels.format');
  const { settings, updateSettings } = useFormatSettings();
  // Typed as plain strings, so that includes accepts any stored value and not just the known
  // options.
  const options: readonly string[] = formatOptions[field];
  const chosen = settings[field] ?? '';
  return {
    label: text(`fields.${field}.label`),
    options: options.map((value) => ({ value, label: text(`options.${field}.${value}`) })),
    value: options.includes(chosen) ? chosen : defaultFormatSettings[field],
    // The change holds this one field: choosing justify for textAlign passes { textAlign:
    // 'justify' }.
    choose: (value: string) => updateSettings({ [field]: value }),
  };
}

function FontField() {
  const text = useTexts('novels.format.fields');
  const { label, options, value, choose } = useField('fontFamily');
  // The cast lets any string be looked up. A font without an entry gives undefined, and the text
  // then inherits its font.
  const familyOf = (font: string) => MANUSCRIPT_FONT_FAMILIES[font as keyof typeof MANUSCRIPT_FONT_FAMILIES];
  // Without renderValue the closed select would repeat the whole content of the menu item, with
  // its preview line. This way it shows the label alone, in its own font.
  return (
    <Field label={label}>
      <Select
        fullWidth
        size="small"
        value={value}
        inputProps={{ 'aria-label': label }}
        renderValue={(font) => (
          <span style={{ fontFamily: familyOf(font) }}>
            {options.find((one) => one.value === font)?.label}
          </span>
        )}
        onChange={(event) => choose(event.target.value)}
      >
        {options.map((font) => (
          <MenuItem
            key={font.value}
            value={font.value}
            sx={{ display: 'block', fontFamily: familyOf(font.value) }}
          >
            <Box sx={{ fontSize: '1rem' }}>{font.label}</Box>
            <Box sx={{ fontSize: '0.8rem', color: 'text.secondary' }}>{text('fontFamily.preview')}</Box>
          </MenuItem>
        ))}
      </Select>
    </Field>
  );
}

/**
 * A sample gets the value of its option and its index in the list. Most of them draw by the index,
 * so they depend on the order of the options.
 */
type Sample = (props: { value: string; step: number }) => ReactNode;

function ToggleField({
  field,
  sample: OptionSample,
}: {
  /**
   * The font has no sample here, because it is chosen in a select of its own.
   */
  field: Exclude<FormatField, 'fontFamily'>;
  sample: Sample;
}) {
  const { label, options, value, choose } = useField(field);
  // An exclusive group reports null when the pressed button is clicked again. That is ignored, so
  // one option stays chosen. The buttons need an aria-label, since most samples are mere drawings.
  return (
    <Field label={label}>
      <ToggleButtonGroup
        exclusive
        fullWidth
        size="small"
        aria-label={label}
        value={value}
        onChange={(_, next: string | null) => next && choose(next)}
      >
        {options.map((option, step) => (
          <ToggleButton key={option.value} value={option.value} aria-label={option.label} sx={{ height: 44 }}>
            <OptionSample value={option.value} step={step} />
          </ToggleButton>
        ))}
      </ToggleButtonGroup>
    </Field>
  );
}

/**
 * The index picks the size: step 0 gives 0.7rem and step 2 gives 1rem. There are four sizes, so a
 * fifth option would need one more entry.
 */
function TextSizeSample({ step }: { step: number }) {
  const text = useTexts('novels.format.fields');
  return (
    <Box component="span" sx={{ fontWeight: 700, fontSize: `${[0.7, 0.9, 1, 1.1][step]}rem` }}>
      {text('textSize.sample')}
    </Box>
  );
}

/**
 * The height carries its unit because sx reads a number up to 1 as a fraction: a height of 1 would
 * become 100% instead of one pixel. The lines take the text color of the button around them.
 */
const Line = ({ width, height = 2 }: { width: number; height?: number }) => (
  <Box sx={{ width, height: `${height}px`, borderRadius: 1, backgroundColor: 'currentColor' }} />
);

/**
 * The inner gap is a string in pixels, since sx multiplies a plain number by the spacing of the
 * theme.
 */
function Spread({ isSpread, gap, children }: { isSpread: boolean; gap: number; children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5 }}>
      {isSpread && <UnfoldMore sx={{ fontSize: 16 }} />}
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: `${gap}px` }}>{children}</Box>
    </Box>
  );
}

/**
 * The first option has no arrow and a gap of 2 pixels. The next ones have the arrow and gaps of 4
 * and 6.
 */
const LineHeightSample: Sample = ({ step }) => (
  <Spread isSpread={step > 0} gap={2 + step * 2}>
    <Line width={18} />
    <Line width={18} />
    <Line width={18} />
  </Spread>
);

/**
 * Two blocks of lines stand for two paragraphs. The gap between them grows from 4 to 8 to 12
 * pixels, while the lines inside a block stay 2 pixels apart.
 */
const SpacingSample: Sample = ({ step }) => (
  <Spread isSpread={step > 0} gap={4 + step * 4}>
    {['above', 'below'].map((group) => (
      <Box key={group} sx={{ display: 'flex', flexDirection: 'column', gap: '2px' }}>
        <Line width={20} height={1} />
        <Line width={20} height={1} />
        <Line width={14} height={1} />
      </Box>
    ))}
  </Spread>
);

/**
 * The lines are aligned at the right, so a shorter first line looks indented. Its width goes from
 * 24 to 20 to 16 as the step rises.
 */
const IndentSample: Sample = ({ step }) => (
  <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'flex-end', gap: '4px', width: 24 }}>
    <Line width={24 - step * 4} />
    <Line width={24} />
    <Line width={24} />
  </Box>
);

/**
 * Any value other than justify shows the icon for left alignment.
 */
const AlignSample: Sample = ({ value }) =>
  value === 'justify' ? <FormatAlignJustify fontSize="small" /> : <FormatAlignLeft fontSize="small" />;

/**
 * This setting is a boolean without a list of options, so it does not use useField. A missing
 * value counts as on, and only a stored false turns the switch off.
 */
function RememberField() {
  const text = useTexts('novels.format.fields');
  const { settings, updateSettings } = useFormatSettings();
  return (
    <Field label={text('cursor.label')}>
      <FormControlLabel
        control={
          <Switch
            checked={settings.rememberCursorPosition !== false}
            onChange={(_, rememberCursorPosition) => updateSettings({ rememberCursorPosition })}
          />
        }
        label={text('cursor.rememberPosition')}
      />
    </Field>
  );
}
