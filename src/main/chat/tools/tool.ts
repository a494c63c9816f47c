import type { z } from 'zod';
import type { MutationOptions, UndoSource } from '#shared/records/common';
import type { LoreChangedEvent, NoteChangedEvent, NovelStructureChangedEvent } from '#shared/records/events';
import type { Database } from '../../storage/database';
import type { ActsModel } from '../../story/acts';
import type { ChaptersModel } from '../../story/chapters';
import type { LoreEntriesModel } from '../../story/lore-entries';
import type { LoreFieldSelectOptionsModel } from '../../story/lore-field-options';
import type { LoreFieldsModel } from '../../story/lore-fields';
import type { NotesModel } from '../../story/notes';
import type { NovelsModel } from '../../story/novels';
import type { SceneRevisionsModel } from '../../story/scene-revisions';
import type { ScenesModel } from '../../story/scenes';
import type { ToolSchema } from './offered-schema';

/** What ties the calls of one reply together. */
export interface ChatToolExecutionContext {
  /** The novel of the conversation. No tool reads or writes another one. */
  novelId: string;
  /** The entries that the writer attached to the message: a hidden one among them may be shown to the model. */
  allowHiddenLoreEntryIds?: ReadonlySet<string>;
  /** One undo takes back everything that the reply did. */
  undoGroupId: string;
  undoSource?: UndoSource;
  /** Once it is aborted, no further call begins. */
  abortSignal?: AbortSignal;
}

/** A tool as the registry keeps it. */
export interface ChatTool {
  name: string;
  /** For the reader of the program: the model sees the name alone. */
  description: string;
  inputSchema: z.ZodType;
  /** A tool without one can be called, but is not offered. */
  toolSchema?: ToolSchema;
  // biome-ignore lint/suspicious/noExplicitAny: the registry hands over what the tool's own schema has let through
  execute(parameters: any, context: ChatToolExecutionContext): Promise<unknown>;
}

/** The services through which the tools read and write. */
export interface ChatToolDependencies {
  db: Database;
  actsModel: ActsModel;
  chaptersModel: ChaptersModel;
  novelsModel: NovelsModel;
  scenesModel: ScenesModel;
  sceneRevisionsModel: SceneRevisionsModel;
  notesModel: NotesModel;
  loreEntriesModel: LoreEntriesModel;
  loreFieldsModel: LoreFieldsModel;
  loreFieldSelectOptionsModel: LoreFieldSelectOptionsModel;
  onLoreChanged?: (event: LoreChangedEvent) => void;
  onNoteChanged?: (event: NoteChangedEvent) => void;
  onStructureChanged?: (event: NovelStructureChangedEvent) => void;
}

/** What a change made by a tool is recorded with. */
export function chatToolMutationOptions({
  undoSource = 'chat_tool',
  undoGroupId,
}: ChatToolExecutionContext): MutationOptions {
  return { source: undoSource, undoGroupId };
}

/** For what the model may do only when it says that it means it. */
export function requireConfirmation(phrase: string): never {
  throw new Error(`Confirmation required: ${phrase}`);
}
