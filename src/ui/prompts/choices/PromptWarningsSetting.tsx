/*
 * Shows the warning modes as radio buttons in a settings card. The choice is read from the shared
 * UI state and written straight back to it, so there is no separate step for saving.
 */
import { Card, FormControlLabel, Radio, RadioGroup } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { type PromptWarningsMode, useUIState } from '../../kit/frame/UIStateProvider';
import { SettingsSection } from '../../kit/look/SettingsSection';

/**
 * Sets the order of the radio buttons. The type does not check that the list is complete, so a new
 * mode must be added by hand, together with its label: `none` looks up `options.none_settings`.
 */
const modes: PromptWarningsMode[] = ['all', 'moderated', 'nsfw', 'none'];

/** The setting for the warnings that are shown beside a prompt. */
export function PromptWarningsSetting() {
  const { promptWarnings, setPromptWarnings } = useUIState();
  const text = useTexts('system.settings.aiWarnings');
  const title = text('title_title_settings');
  return (
    <SettingsSection title={title} description={text('description_action_instruction')}>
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
              label={text(`options.${mode}_settings`)}
            />
          ))}
        </RadioGroup>
      </Card>
    </SettingsSection>
  );
}
