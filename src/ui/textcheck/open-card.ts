import type { EditorEvents } from '@tiptap/core';
import { Signal } from '#shared/signal';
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
  private readonly changed = new Signal();
  readonly subscribe = this.changed.subscribe;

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
    this.changed.emit();
  }
}

export const openCard = new OpenCard();
