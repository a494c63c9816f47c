/** The title of a chat that was named neither by the writer nor by a model. */
export const DEFAULT_CHAT_TITLE = 'New chat';

/** The library prompts of chats without a chosen prompt. */
export const CHAT_SYSTEM_PROMPT_LIBRARY_ID = 'prompt_lib_chat_system_default';
export const CHARACTER_CHAT_PROMPT_LIBRARY_ID = 'prompt_lib_chat_character_default';
