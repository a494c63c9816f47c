import { keepWords, useKeptWords } from '../kept-words';

/** A message that the writer is changing. */
interface OpenEdit {
  messageId: string;
  draft: string;
}

const edits = keepWords<OpenEdit>((stored) => {
  const { messageId, draft } = Object(stored) as Partial<Record<keyof OpenEdit, unknown>>;
  return typeof messageId === 'string' && typeof draft === 'string' ? { messageId, draft } : null;
});

/**
 * The edit that is open in a branch. It waits there for a writer who looks at something else meanwhile, and goes with
 * its chat from window to window. Renders again when another message is edited, not when its text changes.
 */
export function useOpenEdit(branchId: string | null) {
  const key = `tamberlyn.chat.edit.v1.${branchId}`;
  const messageId = useKeptWords(edits, key, (edit) => edit?.messageId ?? null);
  return {
    messageId,
    readDraft: () => edits.read(key)?.draft ?? '',
    write: (edit: OpenEdit | null) => edits.write(key, edit),
  };
}
