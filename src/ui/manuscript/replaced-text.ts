import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useRef } from 'react';
import { isByModel } from '../editor/pending-text-plugin';
import { useEditorEvent } from '../editor/transactions';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { spaceAbove } from './line-in-address';
import { distanceTo, edgesOf, findLine, type Line, positionAtHeight } from './text-line';

const scrollToLine = (line: Line) => window.scrollBy({ top: distanceTo(line), behavior: 'instant' });

/** The range of the new text, if it replaces all lines of a scene in the window and the scene begins above them. */
function findNewText(editor: Editor, before: Node, after: Node) {
  const { top, bottom } = editor.view.dom.getBoundingClientRect();
  if (top > heightOfBars() || bottom < heightOfBars()) return undefined;
  const from = before.content.findDiffStart(after.content);
  if (from === null || from > positionAtHeight(editor, heightOfBars())) return undefined;
  const end = before.content.findDiffEnd(after.content)!;
  return end.a < positionAtHeight(editor, window.innerHeight) ? undefined : { from, to: end.b };
}

/**
 * Keeps the page with the writer when another author replaces all lines of a scene in the window. The browser has none left
 * that it could keep in place, and may show what follows. A writer in that scene sees the new text, and is back at their line
 * when they discard it. One who is in another scene stays there.
 */
export function useReplacedText(sceneId: string, editor: Editor | null) {
  /** The replaced documents, with the writer's line in each. After "Retry" there are several. */
  const replaced = useRef<{ doc: Node; line: Line }[]>([]);
  useEditorEvent(editor, 'beforeTransaction', ({ editor, transaction }) => {
    if (!transaction.docChanged || transaction.getMeta('addToHistory') !== false) return;
    const { before, doc } = transaction;
    // An undo brings a former text back too, and leads to the place of its own change.
    if (!isByModel(transaction)) replaced.current = [];
    const former = replaced.current.findLast((each) => each.doc.eq(doc));
    const newText = former ? undefined : findNewText(editor, before, doc);
    const line = former || newText ? findLine() : undefined;
    if (!line) return;
    const isHere = line.sceneId === sceneId;
    // Each document returns only once.
    if (former) replaced.current.length = replaced.current.indexOf(former);
    else if (isHere) replaced.current.push({ doc: before, line });
    editor.once('transaction', () => {
      if (!isHere) scrollToLine(line);
      else if (former) scrollToLine(former.line);
      else if (edgesOf(editor, newText!.to).bottom < heightOfBars())
        scrollToLine({ sceneId, position: newText!.from, offset: spaceAbove });
    });
  });
}
