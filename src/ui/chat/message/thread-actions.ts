import { createContext } from 'react';
import type { ChatMessage } from '#shared/records/chat';

/** What can be done with the messages of a talk, at this moment. */
export interface ThreadActions {
  onEdit: (message: ChatMessage) => void;
  onDelete: (message: ChatMessage) => void;
  onRegenerate: (message: ChatMessage) => void;
  /** A reply is written, or a message is being edited. */
  isBusy: boolean;
  /** Nothing can be asked until the writer has chosen another prompt. */
  requiresPromptSelection: boolean;
}

/** None where a talk is only shown. */
export const ThreadActionsContext = createContext<ThreadActions | null>(null);
