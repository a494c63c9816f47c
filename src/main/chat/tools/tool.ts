import type { z } from 'zod';
import type { MutationOptions, UndoSource } from '#shared/records/common';
import type { ToolSchema } from '../../llm/generation';
import { letOthersIn } from '../../slices';
import type { Database } from '../../storage/database';
import { logger } from '../../storage/logging';
import type { ActsModel } from '../../story/acts';
import type { ChaptersModel } from '../../story/chapters';
import type { LoreEntriesModel } from '../../story/lore-entries';
import type { LoreFieldSelectOptionsModel } from '../../story/lore-field-options';
import type { LoreFieldsModel } from '../../story/lore-fields';
import type { NotesModel } from '../../story/notes';
import type { NovelsModel } from '../../story/novels';
import type { SceneRevisionsModel } from '../../story/scene-revisions';
import type { ScenesModel } from '../../story/scenes';
import { KnownTexts } from './known-texts';
import { type JsonSchema, offeredParameters } from './offered-schema';

const log = logger.child('CHAT_TOOLS');

/** The calls of one reply have this in common. */
export interface ChatToolExecutionContext {
  /** The novel of the conversation. No tool reads or writes another one. */
  novelId: string;
  /** The entries that the writer attached to the message: a hidden one among them may be shown to the model. */
  allowHiddenLoreEntryIds?: ReadonlySet<string>;
  /** One undo takes back everything that the reply did. */
  undoGroupId: string;
  undoSource?: UndoSource;
  /** The chat's prompt is marked NSFW: details for such prompts may be shown. */
  isNsfw?: boolean;
  /** Once it is aborted, no further call begins. */
  abortSignal?: AbortSignal;
  knownTexts?: KnownTexts;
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
}

/** A tool has this at hand while it runs. */
export interface ToolCall extends ChatToolDependencies, ChatToolExecutionContext {
  knownTexts: KnownTexts;
  /** For every write: it belongs to the reply. */
  options: MutationOptions;
}

/** An editing tool has more at hand. */
export interface EditingCall extends ToolCall {
  /** Work of a service that begins when its writes stand. The call ends after that. */
  afterwards(work: () => Promise<unknown>): void;
  /** Words of the model's have not come in: the writer has changed the same ones since it has read them. */
  noteDisplaced(): void;
}

interface Definition<Input extends z.ZodType, Call> {
  name: string;
  description: string;
  input: Input;
  run(input: z.output<Input>, call: Call): unknown;
}

export type DefinedTool = (dependencies: ChatToolDependencies) => ChatTool;

/** A tool that only reads. What takes long it does in slices. */
export function readingTool<Input extends z.ZodType>(tool: Definition<Input, ToolCall>): DefinedTool {
  return define(tool, async (input, call) => tool.run(input, call));
}

/** A tool that writes. A call is one transaction: what fails has changed nothing. */
export function editingTool<Input extends z.ZodType>(tool: Definition<Input, EditingCall>): DefinedTool {
  return define(tool, (input, call) =>
    followingUp(tool.name, call, (editing) => call.db.transaction(() => tool.run(input, editing))),
  );
}

/** A tool that does many independent things. It decides itself what belongs together, and works in slices. */
export function batchTool<Input extends z.ZodType>(tool: Definition<Input, EditingCall>): DefinedTool {
  return define(tool, (input, call) => followingUp(tool.name, call, (editing) => tool.run(input, editing)));
}

async function followingUp(name: string, call: ToolCall, write: (call: EditingCall) => unknown) {
  const work: (() => Promise<unknown>)[] = [];
  let isDisplaced = false;
  const result = await write({
    ...call,
    afterwards: (task) => work.push(task),
    noteDisplaced: () => {
      isDisplaced = true;
    },
  });
  if (work.length) await letOthersIn();
  await Promise.all(work.map((task) => task())).catch((error) =>
    log.warn(`What follows ${name} has failed.`, error),
  );
  return isDisplaced ? { ...(result as object), notice: DISPLACED } : result;
}

const DISPLACED =
  'The writer has changed some of the same words meanwhile. Theirs stay, and that part of your change was left out. Read the text again and tell the writer.';

function define<Input extends z.ZodType>(
  { name, description, input }: Omit<Definition<Input, never>, 'run'>,
  execute: (input: z.output<Input>, call: ToolCall) => Promise<unknown>,
): DefinedTool {
  let parameters: JsonSchema | undefined;
  return (dependencies) => ({
    name,
    description,
    inputSchema: input,
    /** Written when the first model asks: the program starts without it. */
    get toolSchema() {
      parameters ??= offeredParameters(input);
      return { type: 'function' as const, function: { name, description, parameters } };
    },
    execute: (given, context) =>
      execute(given, {
        knownTexts: new KnownTexts(),
        ...dependencies,
        ...context,
        options: chatToolMutationOptions(context),
      }),
  });
}

export function chatToolMutationOptions({
  novelId,
  undoSource = 'chat_tool',
  undoGroupId,
}: ChatToolExecutionContext): MutationOptions {
  return { source: undoSource, undoGroupId, historyNovelId: novelId };
}

/** For what the model may do only when it says that it means it. */
export function requireConfirmation(phrase: string): never {
  throw new Error(`Confirmation required: ${phrase}`);
}
