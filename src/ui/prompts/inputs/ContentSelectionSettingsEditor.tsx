/*
 * Edits which kinds of content an input accepts and the caption of its button, or only lists them
 * when read-only. An edit of one kind replaces that kind's scope within a copy of all settings, so
 * `onChange` receives the complete object. The disabled button at the end previews the caption,
 * with a fallback text while the caption is missing or blank.
 */
import Add from '@mui/icons-material/Add';
import { Box, Button, Stack, TextField } from '@mui/material';
import { useId } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { type ContentSelectionSettings, promptScopeKinds } from '../input-settings';
import { ContentSelectionOption } from './ContentSelectionOption';
import { SettingsSummary } from './SettingsSummary';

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
  // Must come after the hooks. React needs the same hooks in the same order on each render, also
  // when `isReadOnly` changes.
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
  const translate = useTexts();
  const text = useTexts('prompts.inputContentSelectionSettings');
  // Filtering the fixed list, not the keys of `settings`, gives the chips the order of the menu
  // and ignores `displayName`.
  const kinds = promptScopeKinds.filter((kind) => settings[kind]?.enabled);
  // A kind that was switched off can still hold its entry types, so `enabled` is checked first.
  // The empty list covers both a disabled kind and one without stored types.
  const entryTypes = (settings.lore_entry?.enabled && settings.lore_entry.allowedEntryTypes) || [];
  return (
    <SettingsSummary
      title={translate('prompts.inputEditor.contentSelection')}
      chips={
        kinds.length
          ? kinds.map((kind) => text(`kinds.${kind}`))
          : [translate('prompts.inputEditor.noContentTypes')]
      }
      details={entryTypes.map((type) => translate(`prompts.contentSelectionMenu.types.${type}`, { _: type }))}
      texts={{ [text('displayName')]: settings.displayName }}
    />
  );
}
