import { createContext } from 'react';
import type { ChatMessage } from '#shared/records/chat';

/** The actions on the messages of a chat. */
export interface ThreadActions {
  onEdit: (message: ChatMessage) => void;
  onDelete: (message: ChatMessage) => void;
  onRegenerate: (message: ChatMessage) => void;
  /** Whether a reply is being written or a message is being edited. */
  isBusy: boolean;
  /** Whether the writer must choose a prompt before anything can be asked. */
  requiresPromptSelection: boolean;
}

/** Null where a chat cannot be changed. */
export const ThreadActionsContext = createContext<ThreadActions | null>(null);
