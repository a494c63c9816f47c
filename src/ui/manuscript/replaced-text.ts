import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useRef } from 'react';
import { isByModel } from '../editor/pending-text-plugin';
import { useEditorEvent } from '../editor/transactions';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { isAtNewLine } from '../novel/keep-in-place';
import { spaceAbove } from './line-in-address';
import { bottomOfText, findCaretLine, findLine, keepLine, type Line, positionAtHeight } from './text-line';

/** Whether a range holds all lines of a scene in the window, and the scene begins above them. */
function holdsLinesInView(editor: Editor, from: number, to: number) {
  const { top } = editor.view.dom.getBoundingClientRect();
  const bars = heightOfBars();
  if (top > bars || bottomOfText(editor) < bars) return false;
  return from <= positionAtHeight(editor, bars) && to >= positionAtHeight(editor, window.innerHeight);
}

/**
 * Keeps the page with the writer while other authors change a scene, in two cases in which the browser would not:
 *
 * - All lines in the window are replaced, so that the browser has none left that it could keep in place. A writer whose line was
 *   replaced sees the new text, and is back at that line when they discard it. One who has gone on elsewhere stays there.
 * - A model writes above the line with the caret. The browser keeps the line at the top, and the writer's own would sink.
 */
export function useReplacedText(sceneId: string, editor: Editor | null) {
  /** The replaced documents, with the writer's line in each. After "Retry" there are several. */
  const replaced = useRef<{ doc: Node; line: Line }[]>([]);
  /** The line of this scene that the page keeps. It moves with the text around it. */
  const kept = useRef<Line>({});
  const keepPosition = (position: number, offset?: number) => {
    kept.current = { sceneId, position, offset };
    keepLine(kept.current);
  };
  useEditorEvent(editor, 'beforeTransaction', ({ editor, transaction }) => {
    const { before, doc, mapping } = transaction;
    kept.current.position = mapping.map(kept.current.position ?? 0);
    if (!transaction.docChanged || transaction.getMeta('addToHistory') !== false) return;
    const from = before.content.findDiffStart(doc.content);
    if (from === null) return;
    const { a: to, b: newEnd } = before.content.findDiffEnd(doc.content)!;
    // An undo brings a former text back too, and leads to the place of its own change.
    if (!isByModel(transaction)) replaced.current = [];
    const former = replaced.current.findLast((each) => each.doc.eq(doc));
    const isWindowReplaced = former !== undefined || holdsLinesInView(editor, from, to);
    const isWriterBeside = isByModel(transaction) && isAtNewLine();
    const line = isWindowReplaced ? findLine() : isWriterBeside ? findCaretLine() : undefined;
    if (!line) return;
    const isReplaced = line.sceneId === sceneId && from <= line.position! && line.position! <= to;
    // A caret at the end of the growing text goes along with it.
    if (isReplaced && !isWindowReplaced) return;
    // Each document returns only once.
    if (former) replaced.current.length = replaced.current.indexOf(former);
    else if (isReplaced) replaced.current.push({ doc: before, line });
    // Measured before the change, since the browser may then scroll to the end of the new text.
    const topOfWindow = window.scrollY + heightOfBars();
    editor.once('transaction', () => {
      if (line.sceneId !== sceneId) keepLine(line);
      else if (!isReplaced) keepPosition(mapping.map(line.position!), line.offset);
      else if (former) keepLine(former.line);
      else if (editor.view.coordsAtPos(newEnd, -1).bottom + window.scrollY < topOfWindow)
        keepPosition(from, spaceAbove);
    });
  });
}
