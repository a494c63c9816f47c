import type { Editor } from '@tiptap/core';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useEditorTransactionListener } from './transactions';

/** The place of the handle: the top left corner of its block, relative to the editor's surface. */
interface Place {
  top: number;
  left: number;
}

/**
 * Finds the top-level block beside which the handle stands, and follows it while the document changes. The block stays
 * known after the pointer has left, so that a menu opened there still acts on it.
 */
export function useBlockUnderPointer(editor: Editor, isHeld: boolean) {
  const [place, setPlace] = useState<Place | null>(null);
  const position = useRef(-1);
  const shownBlock = useRef<Element | null>(null);

  const hide = useCallback(() => {
    if (!shownBlock.current) return;
    shownBlock.current = null;
    setPlace(null);
  }, []);

  const show = useCallback(
    (block: Element | null | undefined) => {
      if (!block || block === shownBlock.current || !editor.isEditable) return;
      const surface = surfaceOf(editor).getBoundingClientRect();
      const { top, left } = block.getBoundingClientRect();
      shownBlock.current = block;
      position.current = positionOf(editor, block);
      setPlace({ top: top - surface.top, left: left - surface.left });
    },
    [editor],
  );

  useEffect(() => {
    const { dom } = editor.view;
    const surface = surfaceOf(editor);
    if (isHeld) return;
    const follow = ({ buttons, clientX, clientY, target }: MouseEvent) => {
      // A quick drag leaves the handle before it begins. It must still move the block of the handle.
      if (buttons) return;
      if (target === dom || dom.contains(target as Node)) show(blockAt(dom, clientX, clientY));
    };
    surface.addEventListener('mousemove', follow);
    surface.addEventListener('mouseleave', hide);
    dom.addEventListener('keydown', hide);
    return () => {
      surface.removeEventListener('mousemove', follow);
      surface.removeEventListener('mouseleave', hide);
      dom.removeEventListener('keydown', hide);
    };
  }, [editor, isHeld, show, hide]);

  useEditorTransactionListener(editor, ({ transaction, appendedTransactions }) => {
    for (const { mapping } of [transaction, ...appendedTransactions]) {
      // No block is known, or it has just been deleted.
      if (position.current < 0) return;
      const mapped = mapping.mapResult(position.current);
      position.current = mapped.deletedAfter ? -1 : mapped.pos;
    }
  });

  const showAtCaret = () => {
    const { $from } = editor.state.selection;
    const block = editor.view.nodeDOM($from.depth ? $from.before(1) : $from.pos);
    if (block instanceof Element) show(block);
  };

  return { place, position: () => position.current, showAtCaret, hide };
}

/** The element that contains the handle and the text. */
const surfaceOf = ({ view }: Editor): HTMLElement => view.dom.parentElement!.parentElement!;

/** The top-level block at a point. In the margins, it is the block at the same height. */
function blockAt(dom: Element, x: number, y: number): Element | undefined {
  const { left, right } = (dom.firstElementChild ?? dom).getBoundingClientRect();
  const element = document.elementFromPoint(Math.min(Math.max(x, left + 1), right - 1), y);
  let block = element;
  while (block && block.parentElement !== dom) block = block.parentElement;
  return block ?? undefined;
}

export function positionOf({ state, view }: Editor, block: Element): number {
  const resolved = state.doc.resolve(view.posAtDOM(block, 0));
  return resolved.depth ? resolved.before(1) : resolved.pos;
}
