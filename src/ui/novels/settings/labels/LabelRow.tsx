import { Box, TextField } from '@mui/material';
import { labels } from '#shared/channels/labels';
import { isLabelColor, type Label, type LabelPatch } from '#shared/records/labels';
import { useAutosave } from '../../../kit/autosave';
import { ColorPickerMenu } from '../../../kit/ColorPickerMenu';
import { requestOf } from '../../../kit/last-words';
import { KeptRow, useFocusOfNewRow } from '../../../kit/lists/KeptRow';
import { useLabelTexts } from './texts';

interface LabelRowProps {
  label: Label;
  isNew: boolean;
  onUpdate: (id: string, change: LabelPatch) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
  onNewRowFocused: () => void;
}

export function LabelRow({ label, isNew, onUpdate, onDelete, onNewRowFocused }: LabelRowProps) {
  const text = useLabelTexts();
  const input = useFocusOfNewRow(isNew, onNewRowFocused);
  const name = useAutosave({
    statusKey: `label-${label.id}`,
    stored: label.label,
    delay: 1000,
    save: (typed, __undoGroupId) => onUpdate(label.id, { label: typed, __undoGroupId }),
    asRequest: (typed, __undoGroupId) =>
      typed ? requestOf(labels.update, label.id, { label: typed, __undoGroupId }) : undefined,
  });
  const remove = () => {
    name.discard();
    onDelete(label.id);
  };
  const shownName = label.label || text('untitledLabel');
  return (
    <KeptRow
      name={shownName}
      handle="label-drag-handle"
      data-label-id={label.id}
      deletion={{
        action: text('removeLabel', { context: 'action_command' }),
        question: text('deleteConfirmation', { name: shownName }),
        run: remove,
      }}
    >
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', flexGrow: 1, gap: 1 }}>
        <TextField
          size="small"
          margin="none"
          sx={{ flex: '1 1 240px' }}
          inputRef={input}
          placeholder={text('untitledLabel')}
          value={name.value}
          onChange={(event) => name.change(event.target.value)}
          {...name.visit}
          onBlur={() => {
            // No label goes without a name.
            if (name.value === '') name.discard();
            name.visit.onBlur();
          }}
          slotProps={{ htmlInput: { 'aria-label': shownName, 'data-undo-scope': 'labels' } }}
        />
        <ColorPickerMenu
          value={isLabelColor(label.color) ? label.color : null}
          onChange={(color) => onUpdate(label.id, { color }).catch(() => undefined)}
        />
      </Box>
    </KeptRow>
  );
}
