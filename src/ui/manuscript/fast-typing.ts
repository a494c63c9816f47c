import type { Editor } from '@tiptap/core';
import { isInputRules, selectionReaderOf } from '../editor/library-internals';

/**
 * Removes work that an editor does at every key, since the manuscript has hundreds of editors. It then watches the
 * page's selection only while it has the focus, and letters no longer start a search for block shortcuts such as "- ".
 */
export function speedUpTyping({ view }: Editor) {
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

/** Skips the input rules for letters. They read the whole paragraph, and no letter completes one of their shortcuts. */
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
