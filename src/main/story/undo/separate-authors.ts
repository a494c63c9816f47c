import type { EditorDocument } from '#shared/documents/index';
import type { UndoHistoryEntry, UndoState } from '#shared/records/undo';
import { groupBy } from '../../records/grouping';
import { bringIntoText } from '../../records/joined-documents';
import type { SceneRevisionsModel } from '../scene-revisions';
import type { UndoHistoryModel } from './undo-log';

/** How a document stands in the states of its steps. */
interface Kept {
  kind: 'scene' | 'plain';
  read(state: UndoState): EditorDocument | null | undefined;
  write(content: EditorDocument): object;
}

/**
 * What somebody else has written in a document since a group of steps has begun to change it comes before them in the
 * history, wherever the two can be told apart. So it stands when the group is undone, and can still be undone itself.
 */
export class StepParting {
  constructor(
    private readonly undoLog: UndoHistoryModel,
    private readonly versions: SceneRevisionsModel,
  ) {}

  part(groupId: string): void {
    const range = this.undoLog.listUndoableGroupRange(groupId).toReversed();
    for (const [id, steps] of groupBy(range, ({ entityId }) => entityId)) {
      // With what the group has made goes what was written there.
      if (steps.some(({ actionType }) => actionType.endsWith('.create'))) continue;
      const [content, note] = ['scene.content.revision', 'note.content'].map((action) =>
        steps.filter(({ actionType }) => actionType === action),
      );
      this.partSteps(groupId, content!, {
        kind: 'scene',
        read: (state) => this.versions.getOne(String(state?.revisionId))?.contentJson as EditorDocument,
        write: (content) => ({ revisionId: this.versions.keep(id, content).id }),
      });
      this.partSteps(groupId, note!, {
        kind: 'plain',
        read: (state) => state?.content as EditorDocument | null,
        write: (content) => ({ content }),
      });
    }
  }

  private partSteps(groupId: string, steps: UndoHistoryEntry[], kept: Kept): void {
    const own: UndoHistoryEntry[] = [];
    let parted: UndoHistoryEntry | undefined;
    for (const step of steps) {
      const isOther = step.groupId !== groupId && own.length > 0;
      if (isOther && this.bringForward(step, own, kept)) parted = step;
      else own.push(step);
    }
    if (!parted) return;
    const since = new Date(Date.parse(parted.createdAt) + 1).toISOString();
    for (const { id, createdAt } of own)
      if (createdAt < since) this.undoLog.rewrite(id, { createdAt: since });
  }

  /** The step leads from where the others have begun to what it has changed itself, and they lead on to the same end. */
  private bringForward(step: UndoHistoryEntry, others: UndoHistoryEntry[], { kind, read, write }: Kept) {
    const [first, last] = [others[0]!, others.at(-1)!];
    const changed = [read(last.after), read(step.after)] as const;
    const { text } = bringIntoText(kind, read(first.before), changed);
    if (!text) return false;
    const [before, end] = [first.before, step.after];
    const state = write(text);
    step.before = before;
    step.after = { ...end, ...state };
    first.before = { ...before, ...state };
    last.after = { ...last.after, ...end };
    for (const { id, before, after } of new Set([step, first, last]))
      this.undoLog.rewrite(id, { beforeJson: before, afterJson: after });
    return true;
  }
}
