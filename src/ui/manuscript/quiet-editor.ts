import type { Editor } from '@tiptap/core';

/** How the editor's view reads the page's selection; not part of its published interface. */
interface SelectionReader {
  ensureListener: () => void;
  destroy: () => void;
}

/**
 * An editor that is alone on its page may do more at every key than one of the hundred editors of a manuscript. This
 * one looks at the page's selection only while it has the focus, and for format marks only where one can be complete.
 */
export function quietEditor({ view }: Editor) {
  readSelectionOnlyInFocus(view);
  passLettersToText(view);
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

/** What turns marks like `**` or `#` into format begins with reading the paragraph; no letter completes one. */
function passLettersToText({ state }: Editor['view']) {
  for (const { spec, props } of state.plugins) {
    const complete = props.handleTextInput;
    if (!spec.isInputRules || !complete) continue;
    props.handleTextInput = function (view, from, to, text, ...others) {
      return !/^\p{L}$/u.test(text) && complete.call(this, view, from, to, text, ...others);
    };
  }
}
