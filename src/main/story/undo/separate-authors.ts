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
 * Separates a model's changes of a document from what the writer has typed between them. The writer's entries are moved
 * before the model's group, as if they had been made first. They then stay when the group is undone.
 */
export class AuthorSeparator {
  constructor(
    private readonly undoLog: UndoHistoryModel,
    private readonly revisions: SceneRevisionsModel,
  ) {}

  separate(groupId: string): void {
    const range = this.undoLog.listUndoableGroupRange(groupId).toReversed();
    for (const [id, steps] of groupBy(range, ({ entityId }) => entityId)) {
      // The group has created this document, so an undo deletes it with everything that was typed in it.
      if (steps.some(({ actionType }) => actionType.endsWith('.create'))) continue;
      const [content, note] = ['scene.content.revision', 'note.content'].map((action) =>
        steps.filter(({ actionType }) => actionType === action),
      );
      this.separateEntries(groupId, content!, {
        kind: 'scene',
        read: (state) => this.revisions.getOne(String(state?.revisionId))?.contentJson as EditorDocument,
        write: (content) => ({ revisionId: this.revisions.keep(id, content).id }),
      });
      this.separateEntries(groupId, note!, {
        kind: 'plain',
        read: (state) => state?.content as EditorDocument | null,
        write: (content) => ({ content }),
      });
    }
  }

  private separateEntries(groupId: string, entries: UndoHistoryEntry[], storage: TextStorage): void {
    const own: UndoHistoryEntry[] = [];
    let lastMoved: UndoHistoryEntry | undefined;
    for (const entry of entries) {
      const isTyped = entry.groupId !== groupId && own.length > 0;
      if (isTyped && this.moveBefore(entry, own, storage)) lastMoved = entry;
      else own.push(entry);
    }
    if (!lastMoved) return;
    const since = new Date(Date.parse(lastMoved.createdAt) + 1).toISOString();
    for (const { id, createdAt } of own) if (createdAt < since) this.undoLog.update(id, { createdAt: since });
  }

  /**
   * Rewrites the typed entry as a change of the text before the group, and the group as a change of the result.
   * Returns false if the typed words depend on those of the group.
   */
  private moveBefore(typed: UndoHistoryEntry, group: UndoHistoryEntry[], { kind, read, write }: TextStorage) {
    const [first, last] = [group[0]!, group.at(-1)!];
    const changed = [read(last.after), read(typed.after)] as const;
    const { text } = mergeIntoText(kind, read(first.before), changed);
    if (!text) return false;
    const [before, end] = [first.before, typed.after];
    const state = write(text);
    typed.before = before;
    typed.after = { ...end, ...state };
    first.before = { ...before, ...state };
    last.after = { ...last.after, ...end };
    for (const { id, before, after } of new Set([typed, first, last]))
      this.undoLog.update(id, { beforeJson: before, afterJson: after });
    return true;
  }
}
