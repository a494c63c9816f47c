import { Card, FormControlLabel, Radio, RadioGroup } from '@mui/material';
import { useTranslate } from 'react-admin';
import { type PromptWarningsMode, useUIState } from '../../kit/frame/UIStateProvider';
import { SettingsSection } from '../../kit/look/SettingsSection';

const modes: PromptWarningsMode[] = ['all', 'moderated', 'nsfw', 'none'];

/** The setting for the warnings that are shown beside a prompt. */
export function PromptWarningsSetting() {
  const translate = useTranslate();
  const { promptWarnings, setPromptWarnings } = useUIState();
  const text = (name: string, context: string) =>
    translate(`system.settings.aiWarnings.${name}`, { context });
  const title = text('title', 'title_settings');
  return (
    <SettingsSection title={title} description={text('description', 'action_instruction')}>
      <Card variant="outlined" sx={{ p: 2 }}>
        <RadioGroup
          aria-label={title}
          value={promptWarnings}
          onChange={(_, mode) => setPromptWarnings(mode as PromptWarningsMode)}
        >
          {modes.map((mode) => (
            <FormControlLabel
              key={mode}
              value={mode}
              control={<Radio size="small" />}
              label={text(`options.${mode}`, 'settings')}
            />
          ))}
        </RadioGroup>
      </Card>
    </SettingsSection>
  );
}
