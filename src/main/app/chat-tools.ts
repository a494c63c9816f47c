/*
 * Creates a registry, has the chat tools registered in it with the database and the story
 * services, and returns it.
 */
import { ChatToolRegistry, registerChatTools } from '../chat/tools';
import type { Database } from '../storage/database';
import type { buildStory } from './story';

export function buildChatTools(db: Database, story: ReturnType<typeof buildStory>) {
  const chatTools = new ChatToolRegistry();
  registerChatTools(chatTools, { db, ...story });
  return { chatTools };
}
