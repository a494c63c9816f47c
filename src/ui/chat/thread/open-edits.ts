import { useCallback, useReducer } from 'react';
import type { ChatMessage } from '#shared/records/chat';

/** A message that the writer is changing. */
export interface OpenEdit {
  readonly message: ChatMessage;
  draft: string;
}

/** By the branch that shows the message. They wait there for a writer who looks at something else meanwhile. */
const edits = new Map<string, OpenEdit>();

export function useOpenEdit(branchId: string | null) {
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  const setEdit = useCallback(
    (edit: OpenEdit | null) => {
      if (branchId && edit) edits.set(branchId, edit);
      else if (branchId) edits.delete(branchId);
      renderAgain();
    },
    [branchId],
  );
  return [(branchId && edits.get(branchId)) || null, setEdit] as const;
}
