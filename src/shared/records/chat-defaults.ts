/** The title of a chat that was named neither by the writer nor by a model. */
export const DEFAULT_CHAT_TITLE = 'New chat';
