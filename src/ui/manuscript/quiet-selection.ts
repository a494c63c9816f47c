import type { Editor } from '@tiptap/core';

/** How the editor's view reads the page's selection; not part of its published interface. */
interface SelectionReader {
  ensureListener: () => void;
  destroy: () => void;
}

/**
 * By itself every editor of a page looks at the selection whenever it changes, which is at every key. Of the hundred
 * editors of a manuscript only the one in focus needs to.
 */
export function readSelectionOnlyInFocus({ view }: Editor) {
  const { domSel: reader } = view as unknown as { domSel?: SelectionReader };
  if (!reader) return;
  const listen = reader.ensureListener;
  reader.ensureListener = () => {
    if (view.hasFocus()) listen.call(reader);
  };
  if (!view.hasFocus()) reader.destroy();
  view.dom.addEventListener('blur', () => reader.destroy());
}
