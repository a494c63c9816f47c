import { TextSelection } from '@tiptap/pm/state';
import { CARET_CHECK_DELAY_MS, isCaretTrusted, trustCaret } from './library-internals';
import { pluginExtension } from './plugin-extension';
import { readCaret } from './transactions';

/**
 * Puts a typed character into the document at once. Otherwise the browser writes it into the page, and the editor has
 * to find out from the changed page what was typed. Input methods still do that.
 */
export const TypedLetters = pluginExtension('typedLetters', () => ({
  props: {
    handleDOMEvents: {
      focus(view) {
        // Runs just before the editor's own check, which would undo a caret movement made by a key since the focus.
        setTimeout(() => !view.isDestroyed && isCaretTrusted(view) && readCaret(view), CARET_CHECK_DELAY_MS);
      },
    },
    handleKeyDown(view) {
      trustCaret(view);
      return false;
    },
    handleKeyPress(view, { key }) {
      const { selection } = view.state;
      if (key.length !== 1 || !(selection instanceof TextSelection)) return false;
      const { from, to } = selection;
      const insert = () => view.state.tr.insertText(key).scrollIntoView();
      if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, key, insert)))
        view.dispatch(insert());
      return true;
    },
  },
}));
