/*
 * Turns the heading state at the selection into the button and rows of a `Picker`, which opens the
 * menu and runs the chosen command.
 */
import Notes from '@mui/icons-material/Notes';
import type { Editor } from '@tiptap/core';
import { useTexts } from '../i18n/use-texts';
import { Picker } from './Picker';

export const headingLevels = [
  { label: 'heading1', level: 1 },
  { label: 'heading2', level: 2 },
  { label: 'heading3', level: 3 },
] as const;

export function HeadingPicker({ editor }: { editor: Editor }) {
  const text = useTexts('editor.headingPicker');
  // In a level 2 heading this finds `heading2` and the caption is `H2`. In a plain paragraph it
  // finds nothing and the caption is a bare `H`.
  const active = headingLevels.find(({ level }) => editor.isActive('heading', { level }));
  return (
    <Picker
      editor={editor}
      value="heading"
      label={text(active?.label ?? 'level')}
      caption={`H${active?.level ?? ''}`}
      isSelected={editor.isActive('heading')}
      rows={[
        { id: 'level', label: text('level'), isDisabled: true },
        ...headingLevels.map(({ label, level }) => ({
          id: label,
          label: text(label),
          isSelected: level === active?.level,
          // Choosing the level that is already set turns the heading back into a paragraph.
          apply: (chain: ReturnType<Editor['chain']>) => chain.toggleHeading({ level }),
        })),
        { id: 'divider', type: 'divider' },
        {
          id: 'none',
          label: text('none'),
          icon: <Notes fontSize="small" />,
          isSelected: editor.isActive('paragraph'),
          apply: (chain) => chain.setParagraph(),
        },
      ]}
    />
  );
}
