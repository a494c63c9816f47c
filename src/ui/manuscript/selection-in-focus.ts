import type { Editor } from '@tiptap/core';
import { selectionReaderOf } from '../kit/library-internals';

/**
 * Makes an editor watch the page's selection only while it has the focus. The manuscript has hundreds of editors, which
 * would all read it at every key: that is a sixth of the key's time in a novel of 150 scenes.
 */
export function watchSelectionInFocus({ view }: Editor) {
  const reader = selectionReaderOf(view);
  if (!reader) return;
  const listen = reader.ensureListener;
  reader.ensureListener = () => {
    if (view.hasFocus()) listen.call(reader);
  };
  if (!view.hasFocus()) reader.destroy();
  view.dom.addEventListener('blur', () => reader.destroy());
}
