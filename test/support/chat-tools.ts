import type Sqlite from 'better-sqlite3';
import { buildChatTools } from '../../src/main/app/chat-tools';
import { buildStory } from '../../src/main/app/story';
import { ChatToolsPlugin } from '../../src/main/chat/tools';
import { KnownTexts } from '../../src/main/chat/tools/known-texts';
import type { ChatToolExecutionContext } from '../../src/main/chat/tools/tool';
import { type RecordChange, watchRecords } from '../../src/main/records/watch-records';
import { createTestDatabase } from './database';
import { insertSmallNovel } from './small-novel';

/** Opens the tools of the chat with a small novel, so that tests can call them like a model. */
export function openChatTools(scenes: Record<string, string> = {}) {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, scenes);
  const story = buildStory(handles);
  /** The record changes of the latest call. */
  const news: RecordChange[] = [];
  watchRecords(handles.sqlite, (changes) => news.push(...changes));
  const { chatTools: registry } = buildChatTools(handles.db, story);
  const begin = (context: Partial<ChatToolExecutionContext> = {}) =>
    new ChatToolsPlugin(registry, {
      novelId: 'novel',
      undoGroupId: 'chat_message:1',
      knownTexts: new KnownTexts(),
      ...context,
    });

  return {
    ...handles,
    story,
    news,
    registry,
    begin,
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what its tool answers
    call: (tool: string, parameters: object = {}, context = {}): Promise<any> => {
      news.length = 0;
      return begin(context).execute({}, { tool, parameters });
    },
    /** The content of the whole database, to check that a failed call has changed nothing. */
    stored: () => dump(handles.sqlite),
    /** Undoes the latest reply. */
    undo: () => story.undoHistory.undo({ novelId: 'novel' }),
    redo: () => story.undoHistory.redo({ novelId: 'novel' }),
  };
}

/** Reads all tables except that of unfinished searches, which changes in the background. */
function dump(sqlite: Sqlite.Database): Record<string, unknown[]> {
  const tables = sqlite
    .prepare("select name from sqlite_master where type = 'table' and name <> 'unfinished_searches'")
    .pluck()
    .all() as string[];
  return Object.fromEntries(tables.map((name) => [name, sqlite.prepare(`select * from "${name}"`).all()]));
}
