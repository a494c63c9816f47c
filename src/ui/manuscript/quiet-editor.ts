import type { Editor } from '@tiptap/core';

/** How the editor's view reads the page's selection; not part of its published interface. */
interface SelectionReader {
  ensureListener: () => void;
  destroy: () => void;
}

/**
 * An editor that is alone on its page may do more at every key than one of the hundred editors of a manuscript. This
 * one looks at the page's selection only while it has the focus, and keeps to itself what only concerns its text.
 */
export function quietEditor({ view }: Editor) {
  readSelectionOnlyInFocus(view);
  // Nobody around a text listens to these; the page's frame would look through all of its parts for each. A field
  // that stands within the text has listeners of its own.
  for (const event of ['keypress', 'beforeinput', 'textInput', 'input', 'keyup'])
    view.dom.addEventListener(event, (typed) => {
      if (typed.target === view.dom) typed.stopPropagation();
    });
}

function readSelectionOnlyInFocus(view: Editor['view']) {
  const { domSel: reader } = view as unknown as { domSel?: SelectionReader };
  if (!reader) return;
  const listen = reader.ensureListener;
  reader.ensureListener = () => {
    if (view.hasFocus()) listen.call(reader);
  };
  if (!view.hasFocus()) reader.destroy();
  view.dom.addEventListener('blur', () => reader.destroy());
}
