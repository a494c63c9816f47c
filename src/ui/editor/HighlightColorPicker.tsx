/*
 * Offers a fixed set of highlight colours and shows on its button the one found at the selection.
 * The colour in use is looked up first, then marks its swatch and tints the button, while `Picker`
 * runs the chosen row.
 */
import BorderColor from '@mui/icons-material/BorderColor';
import FormatColorReset from '@mui/icons-material/FormatColorReset';
import type { ChainedCommands, Editor } from '@tiptap/core';
import { useTexts } from '../i18n/use-texts';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { Picker, type PickerRow } from './Picker';

/**
 * The lower-case name goes into the mark and picks the label. The hex value only paints the swatch
 * and the icon.
 */
const highlightColors = [
  { name: 'Yellow', color: '#fde047' },
  { name: 'Red', color: '#ef4444' },
  { name: 'Purple', color: '#c084fc' },
  { name: 'Blue', color: '#60a5fa' },
  { name: 'Green', color: '#4ade80' },
];

export function HighlightColorPicker({ editor }: { editor: Editor | null }) {
  const text = useTexts('editor.highlightColorPicker');
  const active = highlightColors.find(({ name }) =>
    editor?.isActive('highlight', { color: name.toLowerCase() }),
  );
  const rows: PickerRow[] = [
    {
      id: 'none',
      label: text('none'),
      icon: <FormatColorReset fontSize="small" />,
      apply: (chain) => chain.unsetHighlight(),
    },
    ...highlightColors.map(({ name, color }) => ({
      id: name,
      label: text(name.toLowerCase()),
      icon: (
        <ColorSwatch
          color={color}
          tooltip={text(name.toLowerCase())}
          isChecked={name === active?.name}
          sx={{ width: '1.3rem', height: '1.3rem' }}
        />
      ),
      // Must write the same lower-case name that `active` compares, such as `yellow`, or the
      // colour would be set but not shown as chosen.
      apply: (chain: ChainedCommands) => chain.setHighlight({ color: name.toLowerCase() }),
    })),
  ];
  return (
    <Picker
      editor={editor}
      value="highlight"
      label={text(active ? active.name.toLowerCase() : 'highlight')}
      caption={<BorderColor fontSize="small" sx={{ color: active?.color }} />}
      isSelected={!!active}
      placement="top"
      rows={rows}
    />
  );
}
