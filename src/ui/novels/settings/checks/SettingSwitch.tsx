import { Box, FormControlLabel, FormHelperText, Switch, Typography } from '@mui/material';
import { ChatMessageMarkdown } from '../../../chat/message/ChatMessageMarkdown';
import { useTexts } from '../../../i18n/use-texts';
import { InfoButton } from '../../../kit/fields/LabeledField';

interface SettingSwitchProps {
  /** The common part of its keys, as in `tooLongSentenceEnabledLabel` and `tooLongSentenceEnabledHelp`. */
  texts: string;
  checked: boolean;
  onChange: (isOn: boolean) => void;
  disabled?: boolean;
  /** The beginning of the names of a longer explanation, if there is one. */
  info?: string;
}

/** A switch for a setting of the writing checks, with its explanation. */
export function SettingSwitch({ texts, checked, onChange, disabled, info }: SettingSwitchProps) {
  const text = useTexts('novels.settings.spellcheck');
  return (
    <Box>
      <Box sx={{ display: 'flex', alignItems: 'center' }}>
        <FormControlLabel
          disabled={disabled}
          control={<Switch checked={checked} onChange={(_, isOn) => onChange(isOn)} />}
          label={text(`${texts}Label`)}
        />
        {info && <Info texts={info} />}
      </Box>
      <FormHelperText sx={{ mt: 0, ml: 6 }}>{text(`${texts}Help`)}</FormHelperText>
    </Box>
  );
}

export function Info({ texts }: { texts: string }) {
  const text = useTexts('novels.settings.spellcheck');
  return (
    <InfoButton>
      <Typography variant="subtitle1">{text(`${texts}InfoTitle`)}</Typography>
      <ChatMessageMarkdown tone="assistant" content={text(`${texts}InfoContent`)} />
    </InfoButton>
  );
}
