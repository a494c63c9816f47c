/*
 * Lets the writer add, rename, color, delete and sort the options of one dropdown detail. The
 * options are held inside their detail in the loreFields records, so useOptions adapts the general
 * editable list to read and change them there. The buttons, the dragging and the rows all use the
 * functions which that list returns.
 */
import Add from '@mui/icons-material/Add';
import SortByAlpha from '@mui/icons-material/SortByAlpha';
import { Box, Button } from '@mui/material';
import { useLocale } from 'react-admin';
import type { LoreField } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useEditableList } from '../../kit/lists/editable-list';
import { newRow } from '../../kit/records/pending-changes';
import { SortableList } from '../../kit/sorting/SortableList';
import { DropdownOptionRow, optionHandle, optionNameOf } from './DropdownOptionRow';

/** The options of a dropdown, which the writer can sort. */
export function DropdownOptionsManager({ detail }: { detail: LoreField }) {
  const text = useTexts('lore.dropdownOptionsManager');
  const locale = useLocale();
  // The id of the new option is split off from the functions, because it marks the row whose name
  // gets the focus.
  const { rows: options, newId, ...changes } = useOptions(detail);
  // Sorts by the rules of the interface language. A plain comparison of strings would put "Zoo"
  // before "apple".
  const { compare } = new Intl.Collator(locale);
  // Sorting by name takes the same path as dragging: reorder gets the whole list in its new order.
  // toSorted returns a copy, so the current rows are not changed in place.
  return (
    <>
      <Box sx={{ display: 'flex', gap: 1, my: 1 }}>
        <Button size="small" variant="outlined" startIcon={<Add />} onClick={changes.add}>
          {text('addOption_action_command')}
        </Button>
        <Button
          size="small"
          startIcon={<SortByAlpha />}
          disabled={options.length < 2}
          onClick={() => changes.reorder(options.toSorted((one, other) => compare(one.label, other.label)))}
        >
          {text('sortOptions_action_command')}
        </Button>
      </Box>
      <SortableList
        list={options}
        setList={changes.reorder}
        group={`options-${detail.id}`}
        handle={optionHandle}
      >
        {options.map((option) => (
          <DropdownOptionRow
            key={option.id}
            option={option}
            isNew={option.id === newId}
            onUpdate={changes.update}
            onDelete={changes.remove}
          />
        ))}
      </SortableList>
    </>
  );
}

/** The messages of the list that have another name here. */
const messages: Record<string, string> = { createError: 'addError', deleteError: 'updateError' };

function useOptions({ id: loreFieldId, selectOptions }: LoreField) {
  const translate = useTexts();
  // createError is looked up as lore.dropdownOptionsManager.addError. A name that is not in the
  // map is used as it is.
  const text = (name: string) => translate(`lore.dropdownOptionsManager.${messages[name] ?? name}`);
  return useEditableList({
    name: 'loreFields',
    // Turns a change of the options into a change of the whole list of details. The detail with
    // this id is copied with its new options, the others stay the same objects, and missing
    // options count as an empty list.
    within: (change) => (details: LoreField[]) =>
      details.map((detail) =>
        detail.id === loreFieldId ? { ...detail, selectOptions: change(detail.selectOptions ?? []) } : detail,
      ),
    list: { data: selectOptions, isPending: false, error: null },
    text,
    nameField: optionNameOf,
    // The given id comes after the spread, so it wins over one from newRow.
    begin: (id, position) => ({ ...newRow(), id, loreFieldId, label: text('untitledOption'), position }),
    store: {
      ...bridge.loreFieldSelectOptions,
      // Stands after the spread to take precedence: the order is stored through the detail, with
      // the ids of its options.
      reorder: (optionIds) => bridge.loreFields.reorderOptions({ loreFieldId, optionIds }),
    },
  });
}
