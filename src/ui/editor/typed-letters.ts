import { TextSelection } from '@tiptap/pm/state';
import { trustCaret } from '../kit/library-internals';
import { pluginExtension } from './plugin-extension';
import { readCaret } from './transactions';

/**
 * Puts a typed character into the document at once. Otherwise the browser writes it into the page, and the editor has
 * to find out from the changed page what was typed. Input methods still do that.
 */
export const TypedLetters = pluginExtension('typedLetters', () => ({
  props: {
    handleKeyDown(view, { key }) {
      trustCaret(view);
      // The browser moves the caret after this, and reports it only with the next frame. If the editor drew or checked
      // anything before, the caret would jump back.
      if (key.length > 1)
        scheduler.postTask(() => !view.isDestroyed && readCaret(view), { priority: 'user-blocking' });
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
