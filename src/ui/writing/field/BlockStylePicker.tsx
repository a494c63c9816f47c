/*
 * Shows the style of the selected blocks and changes it through editor command chains. The current
 * style is read from the editor on each render, so a parent has to render this again when the
 * selection moves. `asParagraphs` is also the base for clearing formatting in the toolbar.
 */
import type { ChainedCommands, Editor } from '@tiptap/core';
import { headingLevels } from '../../editor/HeadingPicker';
import { Picker, type PickerRow } from '../../editor/Picker';
import { toggleQuote } from '../../editor/section-wrapping';
import { useTexts } from '../../i18n/use-texts';

/** Turns blocks into plain paragraphs outside of quotes. */
export const asParagraphs = (chain: ChainedCommands) => chain.setParagraph().lift('blockquote');

/** A menu for the style of the selected blocks: text, heading or quote. */
export function BlockStylePicker({ editor }: { editor: Editor | null }) {
  const text = useTexts('notes.detail.toolbar');
  const heading = headingLevels.find(({ level }) => editor?.isActive('heading', { level }));
  // The quote wins over what it contains: a heading within a quote is shown as "quote".
  const current = editor?.isActive('blockquote') ? 'quote' : (heading?.label ?? 'paragraph');
  // The id serves as text key, row id and value to compare with `current`, so all three must stay
  // equal.
  const row = (id: string, apply: (chain: ChainedCommands) => ChainedCommands): PickerRow => ({
    id,
    label: text(id),
    isSelected: id === current,
    apply,
  });
  // A heading row first lifts the blocks out of a quote.
  return (
    <Picker
      editor={editor}
      value="blockStyle"
      label={text('blockStyle')}
      caption={text(current)}
      isSelected={current !== 'paragraph'}
      rows={[
        row('paragraph', asParagraphs),
        ...headingLevels.map(({ label, level }) =>
          row(label, (chain) => asParagraphs(chain).setHeading({ level })),
        ),
        { id: 'divider', type: 'divider' },
        row('quote', (chain) => (current === 'quote' ? chain : chain.setParagraph()).command(toggleQuote)),
      ]}
    />
  );
}
