import type { EditorDocument } from '#shared/documents/index';
import type { UndoHistoryEntry, UndoState } from '#shared/records/undo';
import { groupBy } from '../../records/collections';
import { mergeIntoText } from '../../records/merge-documents';
import type { SceneRevisionsModel } from '../scene-revisions';
import type { UndoHistoryModel } from './undo-log';

/** Reads and writes the text of a document in its history entries. */
interface TextStorage {
  kind: 'scene' | 'plain';
  read(state: UndoState): EditorDocument | null | undefined;
  write(content: EditorDocument): object;
}

/**
 * Separates a step, such as a reply of a model, from what other authors have changed in the same documents since. Their
 * entries are moved before the step, as if they had been made first. They then stay when the step is undone.
 */
export class AuthorSeparator {
  constructor(
    private readonly undoLog: UndoHistoryModel,
    private readonly revisions: SceneRevisionsModel,
  ) {}

  /** Separates an entry, or its whole group. */
  separate(entry: UndoHistoryEntry): void {
    const { groupId } = entry;
    const range = groupId
      ? this.undoLog.listUndoableGroupRange(groupId)
      : this.undoLog.listUndoableScopeRange(entry);
    const isOwn = (other: UndoHistoryEntry) => (groupId ? other.groupId === groupId : other.id === entry.id);
    for (const [id, steps] of groupBy(range.toReversed(), ({ entityId }) => entityId)) {
      // The step has created this document, so an undo deletes it with everything that was typed in it.
      if (steps.some(({ actionType }) => actionType.endsWith('.create'))) continue;
      const [sceneSteps, noteSteps] = ['scene.content.revision', 'note.content'].map((action) =>
        steps.filter(({ actionType }) => actionType === action),
      );
      this.separateEntries(isOwn, sceneSteps!, {
        kind: 'scene',
        read: (state) => this.revisions.getOne(String(state?.revisionId))?.contentJson as EditorDocument,
        write: (content) => ({ revisionId: this.revisions.storeUnlisted(id, content).id }),
      });
      this.separateEntries(isOwn, noteSteps!, {
        kind: 'plain',
        read: (state) => state?.content as EditorDocument | null,
        write: (content) => ({ content }),
      });
    }
  }

  private separateEntries(
    isOwn: (entry: UndoHistoryEntry) => boolean,
    entries: UndoHistoryEntry[],
    storage: TextStorage,
  ): void {
    const [moved, own]: [UndoHistoryEntry[], UndoHistoryEntry[]] = [[], []];
    // The text before the step, as it was when each of its entries was reached.
    const starts: UndoState[] = [];
    for (const entry of entries) {
      const isOther = !isOwn(entry) && own.length > 0;
      if (isOther && this.moveBefore(entry, own, storage)) moved.push(entry);
      else starts[own.push(entry) - 1] = own[0]!.before;
    }
    if (!moved.length) return;
    // The texts between these entries lack what was moved since then. The next undo would add it a second time.
    const { kind, read, write } = storage;
    for (let at = 1; at < own.length; at += 1) {
      const between = own[at]!.before;
      const { text } = mergeIntoText(kind, read(between), [read(starts[at]!), read(own[0]!.before)]);
      if (text) own[at - 1]!.after = own[at]!.before = { ...between, ...write(text) };
    }
    // They exchange their dates, since a later one could be after entries that are already undone.
    const dates = entries.map(({ createdAt }) => createdAt);
    for (const [index, { id, before, after }] of [...moved, ...own].entries()) {
      this.undoLog.update(id, { createdAt: dates[index]!, beforeJson: before, afterJson: after });
      this.undoLog.makeLastRow(id);
    }
    this.undoLog.makeUndoneLastRows(entries[0]!);
  }

  /**
   * Rewrites the other author's entry as a change of the text before the step, and the step as a change of the result.
   * Returns false if the other author's words depend on those of the step.
   */
  private moveBefore(other: UndoHistoryEntry, own: UndoHistoryEntry[], { kind, read, write }: TextStorage) {
    const [first, last] = [own[0]!, own.at(-1)!];
    const changed = [read(last.after), read(other.after)] as const;
    const { text } = mergeIntoText(kind, read(first.before), changed);
    if (!text) return false;
    const [start, end] = [first.before, other.after];
    const middle = write(text);
    other.before = start;
    other.after = { ...end, ...middle };
    first.before = { ...start, ...middle };
    last.after = { ...last.after, ...end };
    return true;
  }
}
