/*
 * Shows which kind of list surrounds the selection and offers to switch it or to change the depth
 * of an item. The list state and the two indent checks are read from the editor on each render, so
 * the menu is only as fresh as the last render of its parent.
 */
import FormatIndentDecrease from '@mui/icons-material/FormatIndentDecrease';
import FormatIndentIncrease from '@mui/icons-material/FormatIndentIncrease';
import FormatListBulleted from '@mui/icons-material/FormatListBulleted';
import FormatListNumbered from '@mui/icons-material/FormatListNumbered';
import type { Editor } from '@tiptap/core';
import { useTexts } from '../i18n/use-texts';
import { Picker } from './Picker';

export function ListPicker({ editor }: { editor: Editor }) {
  const text = useTexts('editor.listPicker');
  // Enclosing lists count too. In a numbered list nested in a bulleted one both flags are true:
  // both rows are marked, and the button shows the bulleted icon and label.
  const isBulleted = editor.isActive('bulletList');
  const isNumbered = editor.isActive('orderedList');
  const ListIcon = isNumbered && !isBulleted ? FormatListNumbered : FormatListBulleted;
  return (
    <Picker
      editor={editor}
      value="list"
      label={text(isNumbered && !isBulleted ? 'numberedList' : 'bulletedList')}
      caption={<ListIcon fontSize="small" />}
      isSelected={isBulleted || isNumbered}
      rows={[
        {
          id: 'bulleted',
          label: text('bulletedList'),
          icon: <FormatListBulleted fontSize="small" />,
          isSelected: isBulleted,
          apply: (chain) => chain.toggleBulletList(),
        },
        {
          id: 'numbered',
          label: text('numberedList'),
          icon: <FormatListNumbered fontSize="small" />,
          isSelected: isNumbered,
          apply: (chain) => chain.toggleOrderedList(),
        },
        { id: 'divider', type: 'divider' },
        {
          id: 'increase',
          label: text('increaseIndent'),
          icon: <FormatIndentIncrease fontSize="small" />,
          isDisabled: !editor.can().sinkListItem('listItem'),
          // An item can only nest under an item before it in the same list, so this row is
          // disabled for the first one.
          apply: (chain) => chain.sinkListItem('listItem'),
        },
        {
          id: 'decrease',
          label: text('decreaseIndent'),
          icon: <FormatIndentDecrease fontSize="small" />,
          isDisabled: !editor.can().liftListItem('listItem'),
          // At the outermost level this takes the item out of its list.
          apply: (chain) => chain.liftListItem('listItem'),
        },
      ]}
    />
  );
}
