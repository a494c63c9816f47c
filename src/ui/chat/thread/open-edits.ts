import { createDraftStore, useStoredDraft } from '../draft-store';

/** The message that is being edited, and its new text. */
interface OpenEdit {
  messageId: string;
  draft: string;
}

const edits = createDraftStore<OpenEdit>((stored) => {
  const { messageId, draft } = Object(stored) as Partial<Record<keyof OpenEdit, unknown>>;
  return typeof messageId === 'string' && typeof draft === 'string' ? { messageId, draft } : null;
});

/**
 * The edited message of a branch. It is stored, so the writer can leave the chat or open it in another window. The
 * component renders again when another message is edited, but not when the text changes.
 */
export function useOpenEdit(branchId: string | null) {
  const key = `tamberlyn.chat.edit.v1.${branchId}`;
  const messageId = useStoredDraft(edits, key, (edit) => edit?.messageId ?? null);
  return {
    messageId,
    readDraft: () => edits.read(key)?.draft ?? '',
    write: (edit: OpenEdit | null) => edits.write(key, edit),
  };
}
