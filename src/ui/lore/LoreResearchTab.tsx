/*
 * Edits the notes of the open entry in a multiline plain-text field. The component keeps no copy
 * of the text: the value comes from the entry-saving hook, and each change goes straight back to
 * it.
 */
import { TextField, Typography } from '@mui/material';
import { useTexts } from '../i18n/use-texts';
import { LabeledField } from '../kit/fields/LabeledField';
import { entryUndoScope, useEntryField } from './entry-saving';

/** The writer's own notes about an entry, which are never sent to models. */
export function LoreResearchTab() {
  const text = useTexts('lore.researchTab');
  // Missing notes become an empty string below, because React treats a text field without a value
  // as uncontrolled.
  const notes = useEntryField('notes');
  return (
    <LabeledField source="lore-research" staticLabel={text('notes')}>
      <TextField
        id="lore-research"
        multiline
        fullWidth
        margin="none"
        minRows={8}
        value={notes.value ?? ''}
        onChange={(event) => notes.change(event.target.value)}
        placeholder={text('notesPlaceholder')}
        slotProps={{ htmlInput: { ...entryUndoScope, 'aria-label': text('notesAria') } }}
      />
      <Typography variant="body2" color="text.secondary" sx={{ mt: 1 }}>
        {text('notesDescription')}
      </Typography>
    </LabeledField>
  );
}
