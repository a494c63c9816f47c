import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useRef } from 'react';
import { isByModel } from '../editor/pending-text-plugin';
import { useEditorEvent } from '../editor/transactions';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { spaceAbove } from './line-in-address';

const fillsWindow = ({ top, bottom }: Pick<DOMRect, 'top' | 'bottom'>) =>
  top <= heightOfBars() && bottom >= window.innerHeight;

const scroll = (top: number) => window.scrollBy({ top, behavior: 'instant' });

/**
 * Scrolls to the new text when another author has replaced all lines in the window with fewer. The browser has none left that
 * it could keep in place, and would show what follows. When the writer discards that text, they are back where they were.
 */
export function useReplacedText(editor: Editor | null) {
  /** The document before the change, and its height on the screen. */
  const replaced = useRef<{ doc: Node; top: number }>(null);
  useEditorEvent(editor, 'beforeTransaction', ({ editor, transaction }) => {
    if (!transaction.docChanged || transaction.getMeta('addToHistory') !== false) return;
    const { before, doc } = transaction;
    const { view } = editor;
    const placeOfText = () => view.dom.getBoundingClientRect();
    const former = replaced.current;
    const isDiscarded = isByModel(transaction) && former?.doc.eq(doc);
    // A place serves only once, and not after others have changed the text.
    if (isDiscarded || !isByModel(transaction)) replaced.current = null;
    if (isDiscarded) return void editor.once('transaction', () => scroll(placeOfText().top - former!.top));
    const { top, bottom } = placeOfText();
    if (!fillsWindow({ top, bottom })) return;
    const start = before.content.findDiffStart(doc.content);
    if (start === null) return;
    const end = before.content.findDiffEnd(doc.content)!;
    const topOf = (position: number) => view.coordsAtPos(position).top;
    const bottomOf = (position: number) => view.coordsAtPos(position, -1).bottom;
    if (!fillsWindow({ top: topOf(start), bottom: bottomOf(end.a) })) return;
    editor.once('transaction', () => {
      if (bottomOf(end.b) >= heightOfBars()) return;
      replaced.current = { doc: before, top };
      scroll(topOf(start) - heightOfBars() - spaceAbove);
    });
  });
}
