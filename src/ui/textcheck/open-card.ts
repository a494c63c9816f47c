import type { EditorEvents } from '@tiptap/core';
import { isPassiveUiSync } from '../editor/transactions';
import type { TextChecker } from './text-checker';
import { isSameItem, type WritingCheckItem, writingCheckItems } from './writing-check-items';

export interface OpenFinding {
  checker: TextChecker;
  item: WritingCheckItem;
  /** True if the card was opened by keyboard. Enter then applies the first suggestion. */
  isChosen: boolean;
}

/** The card that is open on the page. It closes when the text of its editor changes. */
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

  /** Closes the card when the text changes, or when a new check no longer has its finding. */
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
