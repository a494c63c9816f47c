/*
 * Shows one label with a name field, a colour menu and a delete action. Typed names go through
 * useAutosave with a delay, while a colour is sent to onUpdate at once with an undo group of its
 * own. A stored colour that is not a known label colour appears as no choice.
 */
import { Box, TextField } from '@mui/material';
import { labels } from '#shared/channels/labels';
import { isLabelColor, type Label, type LabelPatch } from '#shared/records/labels';
import { useTexts } from '../../../i18n/use-texts';
import { useRequiredText } from '../../../kit/fields/required-text';
import { EditableRow } from '../../../kit/lists/EditableRow';
import { ColorPickerMenu } from '../../../kit/look/ColorPickerMenu';
import { useAutosave } from '../../../kit/saving/autosave';
import { requestOf } from '../../../kit/saving/unsent-requests';

interface LabelRowProps {
  label: Label;
  isNew: boolean;
  /** Called when the writer presses Enter in the name. */
  onNamed: () => void;
  /**
   * The name's autosave receives this promise, while a colour change ignores its rejection.
   */
  onUpdate: (id: string, change: LabelPatch) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
}

export function LabelRow({ label, isNew, onNamed, onUpdate, onDelete }: LabelRowProps) {
  const text = useTexts('novels.settings.labelManager');
  const name = useAutosave({
    statusKey: `label-${label.id}`,
    stored: label.label,
    delay: 1000,
    save: (typed, __undoGroupId) => onUpdate(label.id, { label: typed, __undoGroupId }),
    // Describes the same change as save, with the same undo group, but as a request on the update
    // channel. A field added to one of them belongs in the other as well.
    asRequest: (typed, __undoGroupId) => requestOf(labels.update, label.id, { label: typed, __undoGroupId }),
  });
  const field = useRequiredText(name, isNew);
  const remove = () => {
    // Typed text may still be waiting for its delay of 1000, so it is discarded before the label
    // is deleted.
    name.discard();
    onDelete(label.id);
  };
  // Uses the stored name, not the text being typed, so the row's name and the delete question
  // change only after the label itself has changed.
  const shownName = label.label || text('untitledLabel');
  return (
    <EditableRow
      name={shownName}
      handle="label-drag-handle"
      data-label-id={label.id}
      deletion={{
        action: text('removeLabel_action_command'),
        question: text('deleteConfirmation', { name: shownName }),
        run: remove,
      }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', flexGrow: 1, gap: 1 }}>
        <TextField
          margin="none"
          sx={{ flex: '1 1 240px' }}
          placeholder={text('untitledLabel')}
          {...field}
          onKeyDown={(event) => {
            // During text composition, as for Japanese, Enter confirms the composed characters and
            // must not leave the field.
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            // Otherwise the same Enter would press the button that gets the focus.
            event.preventDefault();
            onNamed();
          }}
          slotProps={{ htmlInput: { 'aria-label': shownName, 'data-undo-scope': 'labels' } }}
        />
        <ColorPickerMenu
          value={isLabelColor(label.color) ? label.color : null}
          // The list has already told the writer about a failure.
          onChange={(color) =>
            onUpdate(label.id, { color, __undoGroupId: crypto.randomUUID() }).catch(() => undefined)
          }
        />
      </Box>
    </EditableRow>
  );
}
