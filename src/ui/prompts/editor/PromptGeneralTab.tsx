/*
 * Shows the fields of a prompt that are neither its name nor one of its lists. It holds no state:
 * values come in through the fields, and each control reports just the field it changes. The owner
 * merges that part into the whole and saves it, so the tab can be unmounted without losing an
 * edit.
 */
import { FormControlLabel, Stack, Switch, TextField } from '@mui/material';
import type { PromptType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { LabeledField } from '../../kit/fields/LabeledField';
import type { PromptFields } from './PromptSheet';

/**
 * The order of the keys is the order of the buttons. Each value is the stem of a translation key,
 * so "chat" is labelled with "chat_title". A type without an entry here gets no button, which is
 * why a prompt cannot be turned into a component in this tab.
 */
const types: Partial<Record<PromptType, string>> = {
  scene_beat_completion: 'beatCompletion',
  scene_summarization: 'summarization',
  text_enhancement: 'enhancement',
  dialogue_line: 'dialogueLine',
  chat: 'chat',
  character_chat: 'characterChat',
};

interface PromptGeneralTabProps {
  /**
   * The values as edited, which may be ahead of the stored ones.
   */
  fields: PromptFields;
  /**
   * Receives a part such as { nsfw: true }, so the receiver must keep the other fields.
   */
  onChange: (fields: Partial<PromptFields>) => void;
  /** Event handlers for the text field. All changes between focus and blur are one undo step. */
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  /**
   * Disables all three controls.
   */
  isReadOnly: boolean;
}

/** The type, the description and the content warning of a prompt. */
export function PromptGeneralTab({ fields, onChange, focusHandlers, isReadOnly }: PromptGeneralTabProps) {
  const text = useTexts('prompts.editor');
  return (
    <Stack sx={{ gap: 3 }}>
      <LabeledField source="prompt-type" staticLabel={text('promptType_title')}>
        <ChoiceButtons
          options={Object.keys(types) as PromptType[]}
          labelOf={(type) => text(`${types[type]}_title`)}
          value={fields.type}
          disabled={isReadOnly}
          onChange={(type) => onChange({ type })}
          aria-label={text('promptTypeAriaLabel_title')}
          sx={{ flexWrap: 'wrap' }}
        />
      </LabeledField>
      <LabeledField source="prompt-description" staticLabel={text('description')}>
        <TextField
          margin="none"
          id="prompt-description"
          multiline
          minRows={3}
          placeholder={text('descriptionPlaceholder_action_command')}
          value={fields.description ?? ''}
          disabled={isReadOnly}
          onChange={(event) => onChange({ description: event.target.value })}
          {...focusHandlers}
        />
      </LabeledField>
      <FormControlLabel
        control={
          <Switch
            checked={fields.nsfw}
            disabled={isReadOnly}
            onChange={(event) => onChange({ nsfw: event.target.checked })}
          />
        }
        label={text('nsfwContentWarning')}
      />
    </Stack>
  );
}
