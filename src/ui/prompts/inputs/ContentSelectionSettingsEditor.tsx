import Add from '@mui/icons-material/Add';
import { Box, Button, Chip, Stack, TextField, Typography } from '@mui/material';
import { useId } from 'react';
import { useTranslate } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { type ContentSelectionSettings, promptScopeKinds } from '../input-settings';
import { ContentSelectionOption } from './ContentSelectionOption';

interface ContentSelectionSettingsEditorProps {
  settings: ContentSelectionSettings;
  onChange: (settings: ContentSelectionSettings) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  isReadOnly: boolean;
}

/** The settings of an input for parts of the story: the accepted kinds, and the label of its button. */
export function ContentSelectionSettingsEditor(props: ContentSelectionSettingsEditorProps) {
  const { settings, onChange, focusHandlers, isReadOnly } = props;

  const id = useId();
  const text = useTexts('prompts.inputContentSelectionSettings');
  if (isReadOnly) return <Summary settings={settings} />;
  return (
    <Stack>
      {promptScopeKinds.map((kind) => (
        <ContentSelectionOption
          key={kind}
          kind={kind}
          scope={settings[kind] ?? {}}
          onChange={(scope) => onChange({ ...settings, [kind]: scope })}
        />
      ))}
      <LabeledField
        source={id}
        staticLabel={text('displayName')}
        helperDescription={text('displayNameHelperText')}
        sx={{ mt: 1 }}
      >
        <TextField
          margin="none"
          id={id}
          placeholder={text('displayNamePlaceholder')}
          value={settings.displayName ?? ''}
          onChange={(event) => onChange({ ...settings, displayName: event.target.value })}
          {...focusHandlers}
        />
      </LabeledField>
      <LabeledField
        source="button-preview"
        staticLabel={text('previewLabel')}
        helperDescription={text('previewHelperText')}
        sx={{ mt: 2 }}
      >
        <Box>
          <Button size="small" variant="outlined" startIcon={<Add />} disabled>
            {settings.displayName?.trim() || text('previewFallback')}
          </Button>
        </Box>
      </LabeledField>
    </Stack>
  );
}

function Summary({ settings }: { settings: ContentSelectionSettings }) {
  const translate = useTranslate();
  const text = useTexts('prompts.inputContentSelectionSettings');
  const kinds = promptScopeKinds.filter((kind) => settings[kind]?.enabled);
  const labels = kinds.map((kind) => text(`kinds.${kind}`));
  const entryTypes = (settings.lore_entry?.enabled && settings.lore_entry.allowedEntryTypes) || [];
  const typeLabels = entryTypes.map((type) =>
    translate(`prompts.contentSelectionMenu.types.${type}`, { _: type }),
  );
  return (
    <Stack sx={{ gap: 1 }}>
      <Typography variant="subtitle2">{translate('prompts.inputEditor.contentSelection')}</Typography>
      {settings.displayName && (
        <Typography variant="body2">{`${text('displayName')}: ${settings.displayName}`}</Typography>
      )}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
        {labels.map((label) => (
          <Chip key={label} size="small" label={label} />
        ))}
        {typeLabels.map((label) => (
          <Chip key={label} size="small" variant="outlined" label={label} />
        ))}
        {!labels.length && <Chip size="small" label={translate('prompts.inputEditor.noContentTypes')} />}
      </Box>
    </Stack>
  );
}
