/*
 * Writes a chat straight into the database as one conversation row, its branches and their
 * messages. Branch ids are generated before the first insert, because the conversation row names
 * its active branch before that branch has a row. No transaction is opened here, so a caller that
 * needs all rows or none has to wrap the call.
 */
import type { ChatMessageRole } from '#shared/records/chat';
import type { Database } from '../storage/database';
import {
  chatBranchesTable,
  chatConversationsTable,
  chatMessagesTable,
  generateUniqueString,
} from '../storage/schema';

interface FixtureConversation {
  novelId: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  /** The first branch is the active one. */
  branches: {
    title: string;
    createdAt: string;
    messages: { role: ChatMessageRole; content: string; createdAt: string }[];
  }[];
}

/**
 * A larger number lies further back: minutesAgo(90) subtracts 5,400,000 ms from the current time.
 */
export function minutesAgo(minutes: number): string {
  return new Date(Date.now() - minutes * 60_000).toISOString();
}

/** Returns the ids of the conversation and its branches. */
export function insertConversation(
  db: Database,
  { branches, ...conversation }: FixtureConversation,
): { conversationId: string; branchIds: string[] } {
  // With an empty list, branchIds[0] is undefined and the conversation gets no active branch.
  const branchIds = branches.map(() => generateUniqueString());
  const { id: conversationId } = db
    .insert(chatConversationsTable)
    .values({ ...conversation, userRenamed: true, activeBranchId: branchIds[0] })
    .returning()
    .get();
  branches.forEach(({ title, createdAt, messages }, index) => {
    const branchId = branchIds[index]!;
    const branch = { id: branchId, conversationId, title, createdAt, updatedAt: createdAt };
    db.insert(chatBranchesTable).values(branch).run();
    for (const message of messages) {
      const values = { ...message, conversationId, branchId, updatedAt: message.createdAt };
      db.insert(chatMessagesTable).values(values).run();
    }
  });
  return { conversationId, branchIds };
}
