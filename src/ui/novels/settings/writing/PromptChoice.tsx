import { MenuItem, TextField } from '@mui/material';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../../i18n/use-texts';

interface PromptChoiceProps {
  label: string;
  /** The available prompts; undefined while they are loading. */
  prompts: Prompt[] | undefined;
  value: string | null;
  onChange: (promptId: string | null) => void;
  /** The text of the option for no prompt. Without it, there is no such option. */
  noneOption?: string;
  help: string;
  missingHelp: string;
  /** The message while no prompt is chosen, for features that need one. */
  neededHelp?: string | false;
}

/** The field for choosing a prompt. It shows a message if the chosen one was deleted. */
export function PromptChoice(props: PromptChoiceProps) {
  const { label, prompts, value, onChange, noneOption, help, missingHelp, neededHelp } = props;
  const translate = useTexts();
  const isUnlisted = value !== null && !prompts?.some(({ id }) => id === value);
  const problem = (prompts && isUnlisted && missingHelp) || (!value && neededHelp);
  return (
    <TextField
      select
      margin="none"
      label={label}
      disabled={!prompts}
      error={Boolean(problem)}
      helperText={problem || help}
      value={value ?? ''}
      onChange={(event) => onChange(event.target.value || null)}
      slotProps={{ select: { displayEmpty: true } }}
    >
      {noneOption && <MenuItem value="">{noneOption}</MenuItem>}
      {/* The field needs an option for its value, also while the prompts are loading. */}
      {isUnlisted && (
        <MenuItem value={value} disabled>
          {prompts ? translate('novels.settings.autoSummary.missingPromptOption', { promptId: value }) : ''}
        </MenuItem>
      )}
      {prompts?.map(({ id, name }) => (
        <MenuItem key={id} value={id}>
          {name}
        </MenuItem>
      ))}
    </TextField>
  );
}
