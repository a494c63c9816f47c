/*
 * Edits the options of a dropdown as a list of rows with a label, a colour and a delete button,
 * and can add, sort and drag them. The list itself belongs to the parent: each change builds a new
 * array and hands it to `onChange`, and the rows are drawn from the `options` that come back. A
 * row reports just the fields that changed, and the manager merges them into the right option. The
 * one thing remembered here is which option was added last, for the sake of the focus.
 */
import Add from '@mui/icons-material/Add';
import Delete from '@mui/icons-material/DeleteOutline';
import SortByAlpha from '@mui/icons-material/SortByAlpha';
import { Box, Button, IconButton, InputBase } from '@mui/material';
import { useState } from 'react';
import { useLocaleState } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { ColorPickerMenu } from '../../kit/look/ColorPickerMenu';
import { Tooltip } from '../../kit/look/Tooltip';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { SortableList } from '../../kit/sorting/SortableList';
import type { PromptDropdownOption } from '../input-settings';

interface PromptDropdownOptionsManagerProps {
  options: PromptDropdownOption[];
  onChange: (options: PromptDropdownOption[]) => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  /** Whether the options are switched off. They cannot be sorted by hand then. */
  disabled: boolean;
}

/**
 * The row puts this class on its handle and the sortable list looks for it, so both have to use
 * the same constant. Otherwise dragging by the handle would not start.
 */
const optionHandle = 'option-drag-handle';

export function PromptDropdownOptionsManager(props: PromptDropdownOptionsManagerProps) {
  const { options, onChange, focusHandlers, disabled } = props;
  const [locale] = useLocaleState();
  // Not reset after use, because `autoFocus` acts when a row mounts and not on later renders.
  const [addedId, setAddedId] = useState<string>();
  const text = useTexts('prompts.dropdownOptionsManager');
  // Sorts a copy by the rules of the interface language. The copy holds the same objects, so
  // comparing them place by place shows whether anything moved: labels B, A become A, B and are
  // reported, while A, B cause no change and therefore nothing to save. Options with equal labels
  // keep their order.
  const sort = () => {
    const { compare } = new Intl.Collator(locale);
    const sorted = options.toSorted((one, other) => compare(one.label, other.label));
    if (sorted.some((option, index) => option !== options[index])) onChange(sorted);
  };
  // The id is remembered in the same event that adds the option, so the new row already has
  // `isNew` when it mounts. Set after that, it would come too late for the focus.
  const add = () => {
    const id = crypto.randomUUID();
    setAddedId(id);
    onChange([...options, { id, label: '', color: null }]);
  };
  // Options are matched by object identity, so `onChange` has to replace an option and not alter
  // it in place. The key is the id, which stays the same while the label is typed; with the label
  // as key, the field would lose the focus at each letter.
  const rows = options.map((option) => (
    <PromptDropdownOptionRow
      key={option.id}
      option={option}
      onChange={(change) =>
        onChange(options.map((other) => (other === option ? { ...other, ...change } : other)))
      }
      onDelete={() => onChange(options.filter((other) => other !== option))}
      focusHandlers={focusHandlers}
      canMove={!disabled}
      isNew={option.id === addedId}
    />
  ));
  return (
    <>
      {disabled ? (
        rows
      ) : (
        <SortableList list={options} setList={onChange} group="prompt-options" handle={optionHandle}>
          {rows}
        </SortableList>
      )}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mt: 1 }}>
        <Button size="small" startIcon={<Add />} onClick={add}>
          {text('addOption_action_command')}
        </Button>
        <Button size="small" startIcon={<SortByAlpha />} onClick={sort} disabled={options.length < 2}>
          {text('sortOptions_action_command')}
        </Button>
      </Box>
    </>
  );
}

interface PromptDropdownOptionRowProps {
  option: PromptDropdownOption;
  onChange: (change: Partial<PromptDropdownOption>) => void;
  onDelete: () => void;
  focusHandlers: { onFocus: () => void; onBlur: () => void };
  canMove: boolean;
  /** Whether the option was just added. Its text field gets the focus. */
  isNew: boolean;
}

function PromptDropdownOptionRow({
  option,
  onChange,
  onDelete,
  focusHandlers,
  canMove,
  isNew,
}: PromptDropdownOptionRowProps) {
  const text = useTexts('prompts.dropdownOptionsManager');
  const untitled = text('untitledOption');
  // An empty label falls back to the placeholder text, so that the buttons of an unnamed option
  // still have a name for screen readers.
  const name = { option: option.label || untitled };
  const deletion = text('deleteOption_action_command', name);
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, backgroundColor: 'background.paper' }}>
      {canMove && <DragHandle className={optionHandle} label={text('reorderOption_action_command', name)} />}
      <InputBase
        fullWidth
        autoFocus={isNew}
        value={option.label}
        onChange={(event) => onChange({ label: event.target.value })}
        {...focusHandlers}
        placeholder={untitled}
        inputProps={{ 'aria-label': text('currentOptionValue', name) }}
        sx={{ fontSize: '0.875rem', px: 1 }}
      />
      <ColorPickerMenu variant="compact" value={option.color} onChange={(color) => onChange({ color })} />
      <Tooltip title={deletion}>
        <IconButton
          size="small"
          onClick={(event) => {
            // Has to run before `onDelete`, while the button is still in the document and its
            // place among the other controls can be found.
            focusAfterDeletion(event.currentTarget);
            onDelete();
          }}
        >
          <Delete fontSize="small" />
        </IconButton>
      </Tooltip>
    </Box>
  );
}
