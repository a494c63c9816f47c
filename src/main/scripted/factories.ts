/*
 * Builds a set of functions that insert rows for fixtures and return the stored rows. Each
 * function lays the caller's fields over its defaults and passes the result to one shared insert,
 * so a returned id can go straight into the next factory. Novels and prompts also create rows that
 * depend on them, which is why they insert their own row first. A counter shared by the scenes of
 * one factory set keeps their default texts apart.
 */
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { EditorDocument } from '#shared/documents/index';
import { DEFAULT_SYSTEM_MESSAGE } from '../prompts/prompts';
import type { Database } from '../storage/database';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  loreEntriesTable,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  novelsTable,
  novelsToLabels,
  promptInputsTable,
  promptMessagesTable,
  promptsTable,
  scenesTable,
  seriesTable,
} from '../storage/schema';

/**
 * Makes required columns optional too, so the compiler does not report one that is left out.
 * Parents that have no default, such as actId, are therefore added to the parameter types by hand.
 */
type Fields<Table extends SQLiteTable> = Partial<Table['$inferInsert']>;

/**
 * The whole text becomes one text node in one paragraph; line breaks in it do not start new
 * paragraphs.
 */
export function documentOf(text: string): EditorDocument {
  return { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] };
}

/** Factories that insert rows. Fields that a fixture does not give have defaults. */
export function createTestFactories(db: Database) {
  // Returns the row as stored, including values that the caller did not give, such as the id that
  // novelFactory reads from a new series.
  function insert<Table extends SQLiteTable>(table: Table, row: Fields<Table>): Table['$inferSelect'] {
    return db
      .insert(table)
      .values(row as Table['$inferInsert'])
      .returning()
      .get() as Table['$inferSelect'];
  }
  // Starts at zero for each call of createTestFactories, so two factory sets both begin with scene
  // #1.
  let sceneCount = 0;

  const seriesFactory = (fields: Fields<typeof seriesTable> = {}) =>
    insert(seriesTable, {
      title: 'My Factory Series',
      description: 'A compelling series created by the factory.',
      ...fields,
    });

  const labelFactory = (fields: Fields<typeof labelsTable> = {}) =>
    insert(labelsTable, { label: 'Factory Label', ...fields });

  // Labels are taken out of the fields because they are rows of their own, linked to the novel
  // through novelsToLabels.
  const novelFactory = ({
    labels = [],
    ...fields
  }: Fields<typeof novelsTable> & { labels?: Fields<typeof labelsTable>[] } = {}) => {
    const defaults = {
      title: 'My Factory Novel',
      author: 'Factory Author',
      tense: 'past',
      language: 'en-US',
    };
    // A missing or null seriesId creates a new series. The result is spread last below, so that a
    // null in the fields cannot replace it.
    const seriesId = fields.seriesId ?? seriesFactory().id;
    const novel = insert(novelsTable, { ...defaults, ...fields, seriesId });
    for (const label of labels)
      insert(novelsToLabels, { novelId: novel.id, labelId: labelFactory(label).id });
    return novel;
  };

  const actFactory = (fields: Fields<typeof actsTable> & { novelId: string }) =>
    insert(actsTable, { title: 'Untitled Factory Act', numerate: true, ...fields });

  const chapterFactory = (fields: Fields<typeof chaptersTable> & { actId: string }) =>
    insert(chaptersTable, { title: 'Untitled Factory Chapter', numerate: true, ...fields });

  const sceneFactory = (fields: Fields<typeof scenesTable> & { chapterId: string }) => {
    // Counts also when the caller gives its own content: if the first scene does so, the second
    // still gets "Factory scene content #2."
    sceneCount += 1;
    const content = documentOf(`Factory scene content #${sceneCount}.`);
    const summary = `A factory scene summary #${sceneCount}`;
    return insert(scenesTable, { content, summary, ...fields });
  };

  const promptInputFactory = (fields: Fields<typeof promptInputsTable> & { promptId: string }) =>
    insert(promptInputsTable, { name: 'Factory Input', type: 'custom_content', settings: {}, ...fields });

  const promptMessageFactory = (fields: Fields<typeof promptMessagesTable> & { promptId: string }) =>
    insert(promptMessagesTable, { role: 'system', content: 'Factory system message.', ...fields });

  const promptFactory = ({
    inputs = [],
    messages = [],
    ...fields
  }: Fields<typeof promptsTable> & {
    inputs?: Fields<typeof promptInputsTable>[];
    messages?: Fields<typeof promptMessagesTable>[];
  } = {}) => {
    const prompt = insert(promptsTable, { name: 'My Factory Prompt', ...fields });
    // The type is read from the stored row, not from the arguments. A prompt that is not a
    // component starts with the default system message at position 0, so the caller's first
    // message gets position 1; a component holds just the messages given.
    const defaultMessages = prompt.type === 'component' ? [] : [{ content: DEFAULT_SYSTEM_MESSAGE }];
    // The position comes before the spread, so an input may choose its own, while promptId comes
    // last and cannot be overridden. The messages below follow the same rule.
    inputs.forEach((input, position) => {
      promptInputFactory({ position, ...input, promptId: prompt.id });
    });
    [...defaultMessages, ...messages].forEach((message, position) => {
      promptMessageFactory({ position, ...message, promptId: prompt.id });
    });
    return prompt;
  };

  const loreFieldFactory = (fields: Fields<typeof loreFieldsTable> = {}) =>
    insert(loreFieldsTable, { name: 'Factory Lore Field', type: 'text', showInList: false, ...fields });

  const loreFieldSelectOptionFactory = (
    fields: Fields<typeof loreFieldSelectOptionsTable> & { loreFieldId: string },
  ) => insert(loreFieldSelectOptionsTable, { label: 'Factory Option', ...fields });

  const loreEntryFactory = (fields: Fields<typeof loreEntriesTable> = {}) =>
    insert(loreEntriesTable, {
      type: 'character',
      name: 'Factory Lore Entry',
      description: '<p>A factory-generated description.</p>',
      ...fields,
    });

  return {
    seriesFactory,
    labelFactory,
    novelFactory,
    actFactory,
    chapterFactory,
    sceneFactory,
    promptFactory,
    promptInputFactory,
    promptMessageFactory,
    loreFieldFactory,
    loreFieldSelectOptionFactory,
    loreEntryFactory,
  };
}
export type TestFactories = ReturnType<typeof createTestFactories>;
