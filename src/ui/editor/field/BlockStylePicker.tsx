/*
 * Offers the block styles as rows of a `Picker` and shows the current one as its caption. The
 * current style is read from the editor on each render, and each row holds a function that adds
 * its commands to a chain.
 */
import type { ChainedCommands, Editor } from '@tiptap/core';
import { useTexts } from '../../i18n/use-texts';
import { Picker, type PickerRow } from '../Picker';

type BlockStyle = 'paragraph' | 'heading1' | 'heading2' | 'heading3' | 'quote';

const headings = { heading1: 1, heading2: 2, heading3: 3 } as const;

/**
 * The quote is tested first, so a heading inside a quote counts as a quote. Whatever is neither
 * quote nor heading, a list item for example, counts as a paragraph.
 */
function styleOf(editor: Editor): BlockStyle {
  if (editor.isActive('blockquote')) return 'quote';
  const heading = (['heading1', 'heading2', 'heading3'] as const).find((style) =>
    editor.isActive('heading', { level: headings[style] }),
  );
  return heading ?? 'paragraph';
}

/** Turns blocks into plain paragraphs outside of quotes. */
export const asParagraphs = (chain: ChainedCommands) => chain.setParagraph().lift('blockquote');

/** A menu for the style of the selected blocks: text, heading or quote. */
export function BlockStylePicker({
  editor,
  disabled = false,
}: {
  editor: Editor | null;
  disabled?: boolean;
}) {
  const text = useTexts('notes.detail.toolbar');
  const current = editor ? styleOf(editor) : 'paragraph';
  const row = (id: BlockStyle, apply: (chain: ChainedCommands) => ChainedCommands): PickerRow => ({
    id,
    label: text(id),
    isSelected: id === current,
    apply,
  });
  // Leaves the quote before the heading is set; otherwise the block would still be shown as a
  // quote.
  const heading = (id: keyof typeof headings) =>
    row(id, (chain) => asParagraphs(chain).setHeading({ level: headings[id] }));
  // Choosing the quote row inside a quote lifts the blocks out again.
  return (
    <Picker
      editor={editor}
      value="blockStyle"
      label={text('blockStyle')}
      caption={text(current)}
      isSelected={current !== 'paragraph'}
      disabled={disabled || !editor}
      rows={[
        row('paragraph', asParagraphs),
        heading('heading1'),
        heading('heading2'),
        heading('heading3'),
        { id: 'divider', type: 'divider' },
        row('quote', (chain) =>
          current === 'quote' ? chain.lift('blockquote') : chain.setParagraph().wrapIn('blockquote'),
        ),
      ]}
    />
  );
}
