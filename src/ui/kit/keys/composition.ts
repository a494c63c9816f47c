import { holdKeys, isReplaying, typeLater, waitsForTyping } from './key-queue';

let completion = Promise.resolve();
/** Resolves when an input method has completed its text. An undo must not change the field before. */
export const untilComposed = () => completion;

/**
 * Call it when an input method begins to compose text. The browser cannot keep that text from its field. If earlier
 * keys are still waiting, it is taken out again when it is complete, and waits behind them.
 */
export function holdComposition() {
  const awaited = waitsForTyping();
  if (isReplaying() || !awaited.length) return;
  const { end } = holdKeys('composition');
  completion = new Promise((resolve) => {
    const takeOut = ({ data }: CompositionEvent) => {
      end();
      const selection = getSelection()!;
      while (String(selection).length < data.length) selection.modify('extend', 'backward', 'character');
      if (data) document.execCommand('delete');
      typeLater(awaited, () => void document.execCommand('insertText', false, data));
      resolve();
    };
    window.addEventListener('compositionend', takeOut, { once: true });
  });
}
