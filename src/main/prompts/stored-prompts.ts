import { asc } from 'drizzle-orm';
import { inputKeyOf } from '#shared/prompts/input-keys';
import { Prompt } from '#shared/records/prompts';
import { byCreation, readEach, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { isOneOf, prepared, type Value } from '../storage/prepared';
import { promptInputsTable, promptMessagesTable, promptModelsTable, promptsTable } from '../storage/schema';

type Part<Table extends { $inferInsert: { promptId: string } }> = Omit<Table['$inferInsert'], 'promptId'>;

/** A prompt with its inputs, messages and models. Missing ids and times are added when it is stored. */
export type WholePrompt = typeof promptsTable.$inferInsert & {
  inputs?: Part<typeof promptInputsTable>[];
  messages?: Part<typeof promptMessagesTable>[];
  models?: Part<typeof promptModelsTable>[];
};

const promptsBy = (field: 'id' | 'type' | 'libraryPromptId') =>
  prepared((db, values: Value<string[]>) =>
    db.query.promptsTable.findMany({
      where: isOneOf(promptsTable[field], values),
      orderBy: byCreation,
      with: {
        inputs: { orderBy: asc(promptInputsTable.position) },
        messages: { orderBy: asc(promptMessagesTable.position) },
        models: { orderBy: [asc(promptModelsTable.position), asc(promptModelsTable.createdAt)] },
      },
    }),
  );
const queries = {
  id: promptsBy('id'),
  type: promptsBy('type'),
  libraryPromptId: promptsBy('libraryPromptId'),
};

/**
 * The writer's prompts whose field has one of the values, the oldest first, each with its inputs, messages and models in
 * their order.
 */
export const readPrompts = (db: Database, field: keyof typeof queries, values: string[]): Prompt[] =>
  readEach(queries[field](db, values), read);

/** Fails if the prompt is damaged. */
export function readPrompt(db: Database, promptId: string): Prompt | null {
  const [row] = queries.id(db, [promptId]);
  return row ? read(row) : null;
}

const read = (row: ReturnType<typeof queries.id>[number]) =>
  readRow(Prompt, 'prompt', { ...row, inputs: row.inputs.map(withKey) });

export function storePrompt(db: Database, prompt: WholePrompt): typeof promptsTable.$inferSelect {
  const { inputs = [], messages = [], models = [], ...values } = prompt;
  const row = db.insert(promptsTable).values(values).returning().get();
  const ofPrompt = { promptId: row.id };
  for (const input of inputs) {
    const values = { ...withKey(input), ...ofPrompt };
    db.insert(promptInputsTable).values(values).run();
  }
  for (const message of messages) {
    db.insert(promptMessagesTable)
      .values({ ...message, ...ofPrompt })
      .run();
  }
  for (const model of models) {
    db.insert(promptModelsTable)
      .values({ ...model, ...ofPrompt })
      .run();
  }
  return row;
}

/** Copies of a prompt's parts without their ids, to be stored with another prompt. */
export function withoutIds<Row extends { id: string }>(parts: Row[] = []): Omit<Row, 'id'>[] {
  return parts.map(({ id: _, ...part }) => part);
}

/** Fills in the key of an input, which is derived from its name when missing. */
export function withKey<Input extends { key?: string | null; name: string }>(input: Input): Input {
  return { ...input, key: inputKeyOf(input) || null };
}
