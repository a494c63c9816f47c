/*
 * Shows one custom detail of the open entry with the input that fits its type, under a name that
 * opens a menu to edit or remove it. `CustomDetailRow` chooses the input: rich text has a
 * component with its own label, while the choice, the references and the plain line share
 * `LabeledField`. Those three take their value out of `content` with a reader such as `lineIn` and
 * give `useDetailField` a function that wraps a new value in the stored shape. The reader and the
 * wrapper of an input must therefore agree on that shape.
 */
import { Autocomplete, Chip, Divider, Menu, MenuItem, TextField } from '@mui/material';
import type { LoreEntryOutline, LoreField } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { LabeledField } from '../kit/fields/LabeledField';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { useMenu } from '../kit/lists/menu';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useSameValue } from '../kit/records/use-same-value';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { useLoreByName } from '../novel/lore-of-novel';
import { choiceIn, type DetailContent, detailsOf, entriesIn, lineIn, textIn } from './custom-details';
import { entryUndoScope, useDetailField, useOpenEntry } from './entry-saving';
import { useReadByAi } from './LoreDetailsTab';
import { LoreRichTextField } from './LoreRichTextField';

interface CustomDetailRowProps {
  detail: LoreField;
  content: DetailContent;
  onDelete: () => void;
  onEdit: () => void;
}

/** One detail of the open entry. A click on its name opens a menu. */
export function CustomDetailRow({ detail, content, onDelete, onEdit }: CustomDetailRowProps) {
  const translate = useTexts();
  const { saveNow } = useSavingRegister();
  const readByAi = useReadByAi();
  const menu = useMenu();
  // Shared by both kinds of field below, so the name opens the same menu in each. For a detail
  // with `aiContext` 'never', the last spread is of `false`, which adds nothing, and the props
  // from `useReadByAi` are left out.
  const label = {
    staticLabel: detail.name,
    labelButtonAriaLabel: translate('lore.customDetailRow.optionsFor', { fieldName: detail.name }),
    onLabelClick: menu.button.onClick,
    ...(detail.aiContext !== 'never' && readByAi),
  };
  const valueProps = { detail, content };
  const remove = () => {
    focusAfterDeletion();
    // The last words are saved first, because an undo restores what is stored.
    saveNow();
    // Comes last, while the steps before it still find the row and its input on the page.
    onDelete();
  };
  // The type decides the input. A type that is not 'text', 'dropdown' or 'lore_reference' falls
  // through to `Line`, so a new type appears as a plain line until it gets a branch here. Rich
  // text that becomes null is passed on as null for the whole detail, not as a `textarea` with
  // null in it.
  return (
    <>
      {detail.type === 'text' ? (
        <LoreRichTextField
          {...label}
          stored={textIn(content)}
          changeTo={(contents) => ({
            changedFields: { [detail.id]: contents === null ? null : { textarea: { contents } } },
          })}
          textOf={(entry) => textIn(detailsOf(entry).get(detail.id))}
          fieldKind="custom_text"
          fieldId={detail.id}
          fieldLabel={detail.name}
          minHeight={140}
        />
      ) : (
        <LabeledField {...label} source={`lore-detail-${detail.id}`}>
          {detail.type === 'dropdown' && <Choice {...valueProps} onEdit={onEdit} />}
          {detail.type === 'lore_reference' && <References {...valueProps} />}
          {detail.type !== 'dropdown' && detail.type !== 'lore_reference' && <Line {...valueProps} />}
        </LabeledField>
      )}
      <Menu {...menu.props}>
        <MenuItem onClick={menu.choose(onEdit)}>{translate('lore.customDetailRow.editDetail')}</MenuItem>
        <MenuItem onClick={menu.choose(remove)}>{translate('lore.customDetailRow.removeFromEntry')}</MenuItem>
      </Menu>
    </>
  );
}

type ValueProps = Pick<CustomDetailRowProps, 'detail' | 'content'>;

function Line({ detail, content }: ValueProps) {
  const translate = useTexts();
  // Uses the same `textarea` shape as the rich text, but `contents` is the plain string of the
  // input. The id of the input below equals the `source` that the row gives to `LabeledField`, so
  // the two must be changed together.
  const line = useDetailField(detail.id, lineIn(content), (contents) => ({ textarea: { contents } }));
  return (
    <TextField
      id={`lore-detail-${detail.id}`}
      size="small"
      margin="none"
      fullWidth
      value={line.value}
      onChange={(event) => line.change(event.target.value)}
      slotProps={{
        htmlInput: {
          ...entryUndoScope,
          'aria-label': translate('lore.customDetailRow.lineAria', { name: detail.name }),
        },
      }}
    />
  );
}

/**
 * The value of the menu item that opens the settings. It shares the select with the ids of the
 * options, so it must differ from each of them.
 */
const manage = 'manage options';

function Choice({ detail, content, onEdit }: ValueProps & Pick<CustomDetailRowProps, 'onEdit'>) {
  const translate = useTexts();
  // A single choice is stored as a list of one: picking option `a` gives `{ select: { values:
  // ['a'] } }`.
  const choice = useDetailField(detail.id, choiceIn(content), (optionId) => ({
    select: { values: [optionId] },
  }));
  const { selectOptions: options = [] } = detail;
  // A stored id that is no longer among the options is shown as the empty choice, because the
  // select has no item for it. Showing it so changes nothing in the entry; only a pick calls
  // `change`.
  return (
    <TextField
      select
      size="small"
      margin="none"
      fullWidth
      value={options.some(({ id }) => id === choice.value) ? choice.value : ''}
      onChange={({ target }) => {
        // Tested first, or the marker would be stored as if it were an option. `choice.value`
        // stays as it was, so the select goes on showing the earlier choice.
        if (target.value === manage) onEdit();
        else choice.change(target.value);
      }}
      slotProps={{
        select: {
          displayEmpty: true,
          SelectDisplayProps: {
            'aria-label': translate('lore.customDetailRow.choiceAria', { name: detail.name }),
          },
          sx: { '& .MuiSelect-select': { display: 'flex', alignItems: 'center' } },
        },
      }}
    >
      <MenuItem value="">
        <i>{translate('lore.customDetailRow.none')}</i>
      </MenuItem>
      {options.map(({ id, label, color }) => (
        <MenuItem key={id} value={id}>
          {color && <ColorSwatch color={color} sx={{ width: 16, height: 16, mr: 1 }} />}
          {label}
        </MenuItem>
      ))}
      <Divider />
      <MenuItem value={manage}>{translate('lore.customDetailRow.manageOptions')}</MenuItem>
    </TextField>
  );
}

/** The field for references to other entries. */
function References({ detail, content }: ValueProps) {
  const translate = useTexts();
  const { entry } = useOpenEntry();
  // The open entry is left out, so it cannot be chosen as a reference to itself. Until the entries
  // are known the list is empty; then every stored id counts as not shown below and is kept.
  const entries = useLoreByName(useOpenNovelId())?.filter(({ id }) => id !== entry.id) ?? [];
  const references = useDetailField(detail.id, entriesIn(content), (entryIds) => ({
    reference: { entryIds },
  }));
  // An empty name gets the substitute text too. Several entries can then have the same label,
  // which is why the field tells options apart by id.
  const nameOf = ({ name }: LoreEntryOutline) => name || translate('lore.unnamedEntry');
  // The list must stay the same object. For a new one, the field clears what the writer types for the next choice.
  const chosen = useSameValue(
    references.value.flatMap((id) => entries.find((other) => other.id === id) ?? []),
  );
  // References to deleted entries, which may return, and to those of other novels are not shown, but stay.
  const notShown = references.value.filter((id) => !chosen.some((other) => other.id === id));
  // Each change stores the ids that are not shown, followed by the chosen ones. With `['a', 'x',
  // 'b']` stored and `x` deleted, the field shows `a` and `b`; adding `c` stores `['x', 'a', 'b',
  // 'c']`, and clearing the field stores `['x']`. Without `notShown`, any change would drop `x`
  // for good.
  return (
    <Autocomplete
      multiple
      size="small"
      options={entries}
      noOptionsText={translate('lore.customDetailRow.noEntries')}
      openText={translate('lore.customDetailRow.chooseEntries')}
      closeText={translate('ra.action.close')}
      clearText={translate('ra.action.clear_input_value')}
      value={chosen}
      onChange={(_, next) => references.change([...notShown, ...next.map(({ id }) => id)])}
      getOptionLabel={nameOf}
      getOptionKey={({ id }) => id}
      isOptionEqualToValue={(one, other) => one.id === other.id}
      renderValue={(shown, getItemProps) =>
        shown.map((other, index) => {
          // React wants `key` given directly and warns if it arrives in a spread, so it is taken
          // out of the other props.
          const { key, ...chip } = getItemProps({ index });
          return <Chip key={key} size="small" label={nameOf(other)} {...chip} />;
        })
      }
      renderInput={(input) => (
        <TextField
          {...input}
          margin="none"
          placeholder={chosen.length ? undefined : translate('lore.customDetailRow.chooseEntries')}
          inputProps={{ ...input.inputProps, 'aria-label': detail.name }}
        />
      )}
    />
  );
}
