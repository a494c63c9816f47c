import Add from '@mui/icons-material/Add';
import SortByAlpha from '@mui/icons-material/SortByAlpha';
import { Box, Button } from '@mui/material';
import { useState } from 'react';
import { useLocale, useNotify, useTranslate } from 'react-admin';
import type { LoreField, LoreFieldSelectOption } from '#shared/records/lore';
import { bridge } from '../../kit/bridge';
import { newRow, useCreation, withNew } from '../../kit/records/pending-changes';
import { useOpenNovelId } from '../../kit/records/refreshers';
import { useSameValue } from '../../kit/records/same-value';
import { useAutosave } from '../../kit/saving/autosave';
import { SortableList } from '../../kit/sorting/SortableList';
import { DropdownOptionRow, optionHandle, optionNameOf } from './DropdownOptionRow';

interface DropdownOptionsManagerProps {
  loreFieldId: string;
  options: readonly LoreFieldSelectOption[];
}

/** The options of a dropdown, which the writer can sort. */
export function DropdownOptionsManager({ loreFieldId, options }: DropdownOptionsManagerProps) {
  const translate = useTranslate();
  const text = (key: string, context?: string) =>
    translate(`lore.dropdownOptionsManager.${key}`, { context });
  const notify = useNotify();
  const locale = useLocale();
  const createOption = useCreation<LoreField[]>('loreFields', useOpenNovelId());
  const [newId, setNewId] = useState<string | null>(null);
  const order = useAutosave<string[]>({
    statusKey: `lore-field-options-${loreFieldId}`,
    stored: useSameValue(options.map(({ id }) => id)),
    delay: 0,
    isSame: (one, other) => one.join() === other.join(),
    async save(optionIds) {
      await bridge.loreFields.reorderOptions({ loreFieldId, optionIds });
      notify('lore.dropdownOptionsManager.reorderSuccess', { type: 'info', autoHideDuration: 2000 });
    },
    onFailure: () => notify('lore.dropdownOptionsManager.reorderError', { type: 'error' }),
  });
  const inOrder = order.value.flatMap((id) => options.find((option) => option.id === id) ?? []);
  const setOrder = (list: readonly LoreFieldSelectOption[]) => order.change(list.map(({ id }) => id));
  const add = () => {
    const option = { ...newRow(), loreFieldId, label: text('untitledOption'), position: options.length };
    const show = (details: LoreField[]) =>
      details.map((detail) =>
        detail.id === loreFieldId
          ? { ...detail, selectOptions: withNew<LoreFieldSelectOption>(option)(detail.selectOptions ?? []) }
          : detail,
      );
    createOption({
      show,
      request: () => bridge.loreFieldSelectOptions.create(option),
      draw: () => setNewId(option.id),
      field: optionNameOf(option.id),
      onFailure: () => notify('lore.dropdownOptionsManager.addError', { type: 'error' }),
    });
  };
  const { compare } = new Intl.Collator(locale);
  return (
    <>
      <Box sx={{ display: 'flex', gap: 1, my: 1 }}>
        <Button size="small" variant="outlined" startIcon={<Add />} onClick={add}>
          {text('addOption', 'action_command')}
        </Button>
        <Button
          size="small"
          startIcon={<SortByAlpha />}
          disabled={options.length < 2}
          onClick={() => setOrder(inOrder.toSorted((one, other) => compare(one.label, other.label)))}
        >
          {text('sortOptions', 'action_command')}
        </Button>
      </Box>
      <SortableList list={inOrder} setList={setOrder} group={`options-${loreFieldId}`} handle={optionHandle}>
        {inOrder.map((option) => (
          <DropdownOptionRow key={option.id} option={option} isNew={option.id === newId} />
        ))}
      </SortableList>
    </>
  );
}
