import type { z } from 'zod';
import type { MutationOptions } from '#shared/records/common';
import type { ToolSchema } from '../../llm/generation';
import type { Database } from '../../storage/database';
import { logger } from '../../storage/logging';
import { yieldToEventLoop } from '../../storage/slices';
import type { ActsModel } from '../../story/acts';
import type { ChaptersModel } from '../../story/chapters';
import type { LoreEntriesModel } from '../../story/lore-entries';
import type { LoreFieldSelectOptionsModel } from '../../story/lore-field-options';
import type { LoreFieldsModel } from '../../story/lore-fields';
import type { NotesModel } from '../../story/notes';
import type { NovelsModel } from '../../story/novels';
import type { ScenesModel } from '../../story/scenes';
import { KnownTexts } from './known-texts';
import { type JsonSchema, offeredParameters } from './offered-schema';

const log = logger.child('CHAT_TOOLS');

/** The context that all tool calls of one answer share. */
export interface ChatToolExecutionContext {
  /** The novel of the chat. No tool can read or write another one. */
  novelId: string;
  /** Groups all changes of the answer into one undo step. */
  undoGroupId: string;
  /** Whether the prompt is marked NSFW, so that the model may read lore details for such prompts. */
  isNsfw?: boolean;
  /** Aborted when the answer is stopped. No further tool runs after that. */
  abortSignal?: AbortSignal;
  knownTexts: KnownTexts;
  /** Has all pages save what the writer has done, and close the records that the call deletes. */
  savePages?: (deletedIds?: string[]) => Promise<void>;
}

export interface ChatTool {
  name: string;
  /** For developers only. Models see the name in words instead. */
  description: string;
  inputSchema: z.ZodType;
  toolSchema: ToolSchema;
  /** True when the tool only reads, so that a call can be repeated. */
  isReading?: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: the registry hands over what the tool's own schema has let through
  deletedIds?(parameters: any): string[];
  // biome-ignore lint/suspicious/noExplicitAny: as above
  execute(parameters: any, context: ChatToolExecutionContext): Promise<unknown>;
}

export interface ChatToolDependencies {
  db: Database;
  acts: ActsModel;
  chapters: ChaptersModel;
  novels: NovelsModel;
  scenes: ScenesModel;
  notes: NotesModel;
  loreEntries: LoreEntriesModel;
  loreFields: LoreFieldsModel;
  loreFieldSelectOptions: LoreFieldSelectOptionsModel;
}

/** The services and the context of a running call. */
export interface ToolCall extends ChatToolDependencies, ChatToolExecutionContext {
  /** Passed to every write, so that it belongs to the undo step of the answer. */
  options: MutationOptions;
}

export interface EditingCall extends ToolCall {
  /** The texts that the call has changed. They become known when it succeeds, because a failed call changes nothing. */
  changedTexts: KnownTexts;
  /** Schedules work for after the transaction, such as updating the search index. The call waits for it. */
  afterwards(work: () => Promise<unknown>): void;
  /** Reports that a part of the model's change was left out, because the writer has changed the same words. */
  noteDisplaced(): void;
}

interface Definition<Input extends z.ZodType, Call> {
  name: string;
  description: string;
  input: Input;
  /** The notes or lore entries that the call deletes. */
  deletedIds?(input: z.output<Input>): string[];
  run(input: z.output<Input>, call: Call): unknown;
}

type DefinedTool = (dependencies: ChatToolDependencies) => ChatTool;

/** Defines a tool that only reads. */
export function readingTool<Input extends z.ZodType>(tool: Definition<Input, ToolCall>): DefinedTool {
  return defineTool(tool, async (input, call) => tool.run(input, call), { isReading: true });
}

/** Defines a tool that writes. Each call is one transaction, so that a failed call changes nothing. */
export function editingTool<Input extends z.ZodType>(tool: Definition<Input, EditingCall>): DefinedTool {
  return defineTool(tool, (input, call) =>
    runWithFollowUps(tool.name, call, (editing) => call.db.transaction(() => tool.run(input, editing))),
  );
}

/** Defines a tool that makes many independent changes. It opens its own transactions, and works in slices. */
export function batchTool<Input extends z.ZodType>(tool: Definition<Input, EditingCall>): DefinedTool {
  return defineTool(tool, (input, call) =>
    runWithFollowUps(tool.name, call, (editing) => tool.run(input, editing)),
  );
}

async function runWithFollowUps(name: string, call: ToolCall, write: (call: EditingCall) => unknown) {
  const work: (() => Promise<unknown>)[] = [];
  const changedTexts = new KnownTexts(call.knownTexts);
  let isDisplaced = false;
  const result = await write({
    ...call,
    changedTexts,
    afterwards: (task) => work.push(task),
    noteDisplaced: () => {
      isDisplaced = true;
    },
  });
  changedTexts.commit();
  if (work.length) await yieldToEventLoop();
  await Promise.all(work.map((task) => task())).catch((error) =>
    log.warn(`The follow-up work of ${name} has failed.`, error),
  );
  return isDisplaced ? { ...(result as object), notice: DISPLACED } : result;
}

const DISPLACED =
  'The writer has changed some of the same words meanwhile. Theirs stay, and that part of your change was left out. Read the text again and tell the writer.';

function defineTool<Input extends z.ZodType>(
  { name, description, input, deletedIds }: Omit<Definition<Input, never>, 'run'>,
  execute: (input: z.output<Input>, call: ToolCall) => Promise<unknown>,
  { isReading = false } = {},
): DefinedTool {
  let parameters: JsonSchema | undefined;
  return (dependencies) => ({
    name,
    description,
    isReading,
    inputSchema: input,
    deletedIds,
    /** Built on first use, so that it does not slow down the start of the program. */
    get toolSchema() {
      parameters ??= offeredParameters(input);
      return { type: 'function' as const, function: { name, description, parameters } };
    },
    execute: (checkedInput, context) =>
      execute(checkedInput, {
        ...dependencies,
        ...context,
        options: chatToolMutationOptions(context),
      }),
  });
}

function chatToolMutationOptions({ novelId, undoGroupId }: ChatToolExecutionContext): MutationOptions {
  return { source: 'chat_tool', undoGroupId, historyNovelId: novelId };
}

/** Rejects a destructive call that has not set `confirm`. */
export function requireConfirmation(phrase: string): never {
  throw new Error(`Confirmation required: ${phrase}`);
}

/** Whether the parameters of a call change anything besides naming the record. */
export const hasChange = ({ id: _, confirm: __, ...fields }: Record<string, unknown>): boolean =>
  Object.values(fields).some((value) => value !== undefined);
