import type { EditorEvents } from '@tiptap/core';
import { isPassiveUiSync } from '../editor/transactions';
import { isSameItem, type WritingCheckItem, writingCheckItems } from './items';
import type { TextChecker } from './text-checker';

export interface OpenFinding {
  checker: TextChecker;
  item: WritingCheckItem;
  /** The writer came by keyboard, so that one more key mends it. */
  isChosen: boolean;
}

/** The one card on the page. It belongs to a finding and closes when the writer goes on with the text. */
class OpenCard {
  finding: OpenFinding | null = null;
  private readonly listeners = new Set<() => void>();

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  readonly show = (finding: OpenFinding) => {
    this.set(finding);
    finding.checker.editor.on('transaction', this.follow);
    finding.checker.editor.on('destroy', this.close);
  };

  readonly close = () => this.set(null);

  /** A newer check may have found the same again, or not. */
  private readonly follow = ({ editor, transaction }: EditorEvents['transaction']) => {
    const { finding } = this;
    if (!finding) return;
    const stands = () => writingCheckItems(editor.state).some((item) => isSameItem(item, finding.item));
    if (transaction.docChanged || (isPassiveUiSync(transaction) && !stands())) this.close();
  };

  private set(finding: OpenFinding | null) {
    this.finding?.checker.editor.off('transaction', this.follow);
    this.finding?.checker.editor.off('destroy', this.close);
    this.finding = finding;
    for (const listener of this.listeners) listener();
  }
}

export const openCard = new OpenCard();
