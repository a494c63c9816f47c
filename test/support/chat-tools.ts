import type Sqlite from 'better-sqlite3';
import { buildStory } from '../../src/main/app/story';
import { ChatToolRegistry, ChatToolsPlugin, registerChatTools } from '../../src/main/chat/tools';
import type { ChatToolExecutionContext } from '../../src/main/chat/tools/tool';
import { type RecordChange, watchRecords } from '../../src/main/records/watch-records';
import { createTestDatabase } from './database';
import { insertSmallNovel } from './small-novel';

/** The tools over a small novel, as one reply after the other uses them. */
export function openChatTools(scenes: Record<string, string> = {}) {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, scenes);
  const story = buildStory(handles);
  /** The changes of the latest call. */
  const news: RecordChange[] = [];
  watchRecords(handles.sqlite, (changes) => news.push(...changes));
  const registry = new ChatToolRegistry();
  registerChatTools(registry, {
    db: handles.db,
    actsModel: story.acts,
    chaptersModel: story.chapters,
    novelsModel: story.novels,
    scenesModel: story.scenes,
    sceneRevisionsModel: story.sceneRevisions,
    notesModel: story.notes,
    loreEntriesModel: story.loreEntries,
    loreFieldsModel: story.loreFields,
    loreFieldSelectOptionsModel: story.loreFieldSelectOptions,
  });
  const begin = (context: Partial<ChatToolExecutionContext> = {}) =>
    new ChatToolsPlugin(registry, { novelId: 'novel', undoGroupId: 'chat_message:1', ...context });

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
    /** All that is stored: a call that fails leaves it as it was. */
    stored: () => dump(handles.sqlite),
    /** Takes the latest reply back. */
    undo: () => story.undoHistory.undo({ novelId: 'novel' }),
    redo: () => story.undoHistory.redo({ novelId: 'novel' }),
  };
}

/** The list of unfinished searches changes by itself. */
function dump(sqlite: Sqlite.Database): Record<string, unknown[]> {
  const tables = sqlite
    .prepare("select name from sqlite_master where type = 'table' and name <> 'unfinished_searches'")
    .pluck()
    .all() as string[];
  return Object.fromEntries(tables.map((name) => [name, sqlite.prepare(`select * from "${name}"`).all()]));
}
