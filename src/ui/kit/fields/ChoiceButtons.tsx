import { ToggleButton, ToggleButtonGroup, type ToggleButtonGroupProps } from '@mui/material';

interface ChoiceButtonsProps<Value extends string> extends Omit<ToggleButtonGroupProps, 'onChange'> {
  options: readonly Value[];
  labelOf: (option: Value) => string;
  value: Value | null | undefined;
  onChange: (chosen: Value) => void;
}

/** A row of buttons for a choice of one of them. A click on the chosen one changes nothing. */
export const ChoiceButtons = <Value extends string>(props: ChoiceButtonsProps<Value>) => {
  const { options, labelOf, onChange, ...group } = props;
  return (
    <ToggleButtonGroup
      exclusive
      size="small"
      onChange={(_, chosen: Value | null) => chosen && onChange(chosen)}
      {...group}
    >
      {options.map((option) => (
        <ToggleButton key={option} value={option} sx={{ px: 2 }}>
          {labelOf(option)}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
};
