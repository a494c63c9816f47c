/** The selector of the field for the next question to a chat; `new` stands for one without messages. */
export const questionField = (conversationId?: string) =>
  `[data-chat${conversationId ? `="${conversationId}"` : ''}] [data-disabled=false] .ProseMirror`;
