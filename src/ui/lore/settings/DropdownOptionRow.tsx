/*
 * Draws one option of a dropdown as a row with a drag handle, a name field, a color menu and a
 * delete button. The name goes through autosave, while a color or a deletion calls the function of
 * the parent directly. The two exports let the surrounding list find the handle and the name field
 * of a row.
 */
import Delete from '@mui/icons-material/DeleteOutline';
import { Box, IconButton, InputBase } from '@mui/material';
import type { MouseEvent } from 'react';
import { loreFieldSelectOptions } from '#shared/channels/lore';
import { isLabelColor } from '#shared/records/labels';
import type { LoreFieldSelectOption, LoreFieldSelectOptionPatch } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { useRequiredText } from '../../kit/fields/required-text';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { ColorPickerMenu } from '../../kit/look/ColorPickerMenu';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { DragHandle } from '../../kit/sorting/DragHandle';

export const optionHandle = 'lore-option-drag-handle';

/**
 * Must match the name of the input below: the id 7 gives input[name="lore-option-7"].
 */
export const optionNameOf = (id: string) => `input[name="lore-option-${id}"]`;

interface DropdownOptionRowProps {
  option: LoreFieldSelectOption;
  /** True for a new option, whose name gets the focus. */
  isNew: boolean;
  onUpdate: (id: string, change: LoreFieldSelectOptionPatch) => Promise<unknown>;
  onDelete: (id: string) => Promise<unknown>;
}

export function DropdownOptionRow({ option, isNew, onUpdate, onDelete }: DropdownOptionRowProps) {
  const { id, label, color } = option;
  const text = useTexts('lore.dropdownOptionsManager');
  const name = useAutosave({
    statusKey: `lore-option-${id}`,
    stored: label,
    // This and the request below describe the same change, once as a call and once as data. A
    // change to one belongs in the other too.
    save: (typed, __undoGroupId) => onUpdate(id, { label: typed, __undoGroupId }),
    asRequest: (typed, __undoGroupId) =>
      requestOf(loreFieldSelectOptions.update, id, { label: typed, __undoGroupId }),
  });
  const field = useRequiredText(name, isNew);
  // The labels of the handle and the delete button need a name even while the option has none.
  const named = label || text('untitledOption');
  // The focus is handled first, while the button that was clicked is still at hand. The typed name
  // is discarded before the deletion, so that no save of it follows for an option that is gone.
  const remove = (event: MouseEvent<HTMLElement>) => {
    focusAfterDeletion(event.currentTarget);
    name.discard();
    onDelete(id);
  };
  // A color that is no label color is passed to the menu as null. Each chosen color gets a new
  // undo group id, so two choices do not share a group.
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5 }}>
      <DragHandle className={optionHandle} label={`${text('reorderOption')}: ${named}`} />
      <InputBase
        fullWidth
        name={`lore-option-${id}`}
        {...field}
        placeholder={text('untitledOption')}
        inputProps={{
          'aria-label': `${text('optionNameLabel')}, ${text('currentValue')} ${label || text('empty')}`,
        }}
        sx={{ px: 1, fontSize: '0.875rem' }}
      />
      <ColorPickerMenu
        variant="compact"
        value={isLabelColor(color) ? color : null}
        // The list has already told the writer about a failure.
        onChange={(chosen) =>
          onUpdate(id, { color: chosen, __undoGroupId: crypto.randomUUID() }).catch(() => undefined)
        }
      />
      <IconButton size="small" aria-label={`${text('deleteOption')}: ${named}`} onClick={remove}>
        <Delete fontSize="small" />
      </IconButton>
    </Box>
  );
}
