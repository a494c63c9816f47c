/*
 * Joins the inputs of react-admin with a label that is drawn outside of them. Each component
 * splits its props: those about the label go to the field around the input, the rest to the input
 * itself. The input's own label is switched off, since the text would otherwise appear twice.
 */
import { SelectInput, type SelectInputProps, TextInput, type TextInputProps } from 'react-admin';
import { LabeledField, type LabeledFieldProps } from '../kit/fields/LabeledField';

type Label = Pick<LabeledFieldProps, 'staticLabel' | 'helperDescription' | 'infoPopover' | 'sx'>;
type EndIcon = Pick<LabeledFieldProps, 'endIcon' | 'endIconTooltip' | 'onEndIconClick'>;

/** A text field of a form with its label above it. */
export function LabeledTextInput(props: Omit<TextInputProps, keyof Label> & Label) {
  // What remains in `input` is spread after the id and the margin, so a caller can replace these
  // two, but not the label.
  const { staticLabel, helperDescription, infoPopover, sx, ...input } = props;
  const { source } = input;
  return (
    <LabeledField {...{ source, staticLabel, helperDescription, infoPopover, sx }}>
      <TextInput id={source} margin="none" {...input} label={false} />
    </LabeledField>
  );
}

type LabeledSelectInputProps = Omit<SelectInputProps, keyof Label> & { source: string } & Label & EndIcon;

/** A select field of a form with its label above it, and optionally a button beside the label. */
export function LabeledSelectInput(props: LabeledSelectInputProps) {
  // The props are split in two steps: first the label's, then those of the button beside it.
  // Neither group may reach the select. Its helper text is off whatever the caller passes, and its
  // name for screen readers is the static label, because its own label is off.
  const { staticLabel, helperDescription, infoPopover, sx, ...others } = props;
  const { endIcon, endIconTooltip, onEndIconClick, ...input } = others;
  const { source } = input;
  return (
    <LabeledField
      {...{ source, staticLabel, helperDescription, infoPopover, sx }}
      {...{ endIcon, endIconTooltip, onEndIconClick }}
    >
      <SelectInput
        margin="none"
        fullWidth
        {...input}
        label={false}
        helperText={false}
        slotProps={{ select: { SelectDisplayProps: { 'aria-label': staticLabel } } }}
      />
    </LabeledField>
  );
}
