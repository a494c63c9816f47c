import type { Editor } from '@tiptap/core';
import { isInputRules, selectionReaderOf } from '../editor/library-internals';

/**
 * An editor that is alone on its page may do more at every key than one of the hundred editors of a manuscript. This
 * one looks at the page's selection only while it has the focus, and for signs of a block only where one can be complete.
 */
export function quietEditor({ view }: Editor) {
  readSelectionOnlyInFocus(view);
  passLettersToText(view);
}

function readSelectionOnlyInFocus(view: Editor['view']) {
  const reader = selectionReaderOf(view);
  if (!reader) return;
  const listen = reader.ensureListener;
  reader.ensureListener = () => {
    if (view.hasFocus()) listen.call(reader);
  };
  if (!view.hasFocus()) reader.destroy();
  view.dom.addEventListener('blur', () => reader.destroy());
}

/** What makes a block of typed signs begins with reading the paragraph; no letter completes them. */
function passLettersToText({ state }: Editor['view']) {
  for (const plugin of state.plugins) {
    const { props } = plugin;
    const complete = props.handleTextInput;
    if (!isInputRules(plugin) || !complete) continue;
    props.handleTextInput = function (view, from, to, text, ...others) {
      return !/^\p{L}$/u.test(text) && complete.call(this, view, from, to, text, ...others);
    };
  }
}
