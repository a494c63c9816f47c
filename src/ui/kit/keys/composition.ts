import { holdKeys, isReplaying, mustKeysWait, typeLater } from './key-queue';

let completion = Promise.resolve();
/** Resolves when an input method has completed its text. An undo must not change the field before. */
export const untilComposed = () => completion;

/**
 * Call it when an input method begins to compose text. The browser cannot keep that text from its field. If earlier
 * keys are still waiting, it is taken out again when it is complete, and waits behind them.
 */
export function holdComposition() {
  if (isReplaying() || !mustKeysWait()) return;
  const { end } = holdKeys('composition');
  completion = new Promise((resolve) => {
    const listening = new AbortController();
    const { signal } = listening;
    const finish = () => {
      listening.abort();
      end();
      resolve();
    };
    const takeOut = ({ data }: CompositionEvent) => {
      selectBackwards(data.length);
      if (data) document.execCommand('delete');
      typeLater(() => void document.execCommand('insertText', false, data));
      finish();
    };
    window.addEventListener('compositionend', takeOut, { signal });
    // The field may leave the page before its text is complete. The browser then sends no `compositionend`.
    window.addEventListener('focusout', finish, { signal });
  });
}

function selectBackwards(length: number) {
  const selection = getSelection()!;
  let selected = -1;
  // The selection stops growing in a field that has refused the text, such as one for numbers.
  while (selected < String(selection).length && String(selection).length < length) {
    selected = String(selection).length;
    selection.modify('extend', 'backward', 'character');
  }
}
