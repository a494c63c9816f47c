/*
 * Packs a prompt into a text that can be pasted elsewhere, and reads such a text back. Import
 * unpacks it under a size limit, then checks the number of parts, the nesting and the schema
 * before anything is used. A second step maps the checked document to a prompt of this
 * installation: unknown words get defaults, and library prompts and connections are looked up in
 * the database. Call `decodePrompt` before `toImportedPrompt`, which relies on a checked document.
 * Nothing is stored here; the caller gets the finished prompt.
 */
import { gunzipSync, gzipSync } from 'node:zlib';
import { z } from 'zod';
import { refuseTooDeep } from '#shared/documents/index';
import { inputKeyOf } from '#shared/prompts/input-keys';
import { LoreEntryType } from '#shared/records/lore';
import {
  ModelSettings,
  type Prompt,
  type PromptInput,
  PromptInputType,
  PromptMessageRole,
  PromptType,
} from '#shared/records/prompts';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { llmProvidersTable, promptLibraryTable } from '../storage/schema';
import { findComponent } from './components';
import type { WholePrompt } from './stored-prompts';

/**
 * Prompts as one line of text that writers send to each other: JSON, gzipped, in base64. Fields that other programs
 * understand are at the top level; those of this program are under the key `tamberlyn`.
 */

const log = logger.child('PROMPTS_MODEL');

/** The size limit for an unpacked prompt. It stops a short text that unpacks to gigabytes. */
const MAX_DOCUMENT_BYTES = 20_000_000;

/**
 * The limit for the number of messages, inputs or models. Each one is stored and shown, and a short text can unpack to
 * any number of them.
 */
const MAX_PARTS = 500;

/**
 * Both null and a missing key are accepted, since an export writes null where a prompt has no
 * value.
 */
const text = z.string().nullish();
const inputNames = { key: z.string().min(1).optional(), name: z.string().min(1), description: text };

const SimpleInput = z.object({
  ...inputNames,
  mode: z.string().optional(),
  types: z.array(z.string()).optional(),
});
type SimpleInput = z.infer<typeof SimpleInput>;

const FullInput = z.object({
  ...inputNames,
  type: PromptInputType,
  required: z.boolean().optional(),
  allowMultiple: z.boolean().optional(),
  showInTweakerOnly: z.boolean().optional(),
  settings: z.unknown().optional(),
});
type FullInput = z.infer<typeof FullInput>;

const ModelChoice = z.object({
  name: z.string().optional(),
  connectionId: text,
  connectionName: text,
  providerKey: text,
  modelId: text,
  position: z.int().optional(),
  settings: ModelSettings.optional(),
});
type ModelChoice = z.infer<typeof ModelChoice>;

/**
 * Loose, so that unknown keys at the top level do not make the import fail. A message may carry
 * its words in `text` or `content`; import prefers `text`.
 */
const PromptExchangeDocument = z.looseObject({
  $schema: z.string().optional(),
  name: z.string().min(1),
  description: text,
  type: z.string().optional(),
  nsfw: z.boolean().optional(),
  messages: z
    .array(
      z.object({
        type: z.string().optional(),
        text: z.string().optional(),
        content: z.string().optional(),
      }),
    )
    .optional(),
  inputs: z.array(SimpleInput).optional(),
  tamberlyn: z
    .object({
      libraryPromptId: text,
      libraryPromptLibraryId: text,
      libraryPromptVersion: z.number().nullish(),
      inputs: z.array(FullInput).optional(),
      models: z.array(ModelChoice).optional(),
    })
    .optional(),
});
type PromptExchangeDocument = z.infer<typeof PromptExchangeDocument>;

/** Names of content types in an exported prompt. */
const EXPORTED_TYPE_NAMES = {
  full_novel: 'full_novel',
  act: 'act',
  chapter: 'chapter',
  scene: 'scene',
  note: 'note',
  lore_entry: 'lore',
  label: 'label',
} as const;
type ContentKind = keyof typeof EXPORTED_TYPE_NAMES;
type ContentSelectionSettings = Partial<Record<ContentKind, { enabled: boolean }>>;

/** Further settings that allow everything of a content type. */
const ALLOW_ALL_SETTINGS: Partial<Record<ContentKind, object>> = {
  full_novel: { allowOutline: true, allowFullText: true },
  lore_entry: { allowedEntryTypes: LoreEntryType.options },
};

/**
 * Several spellings lead to one kind, including the names that export writes: `lore` comes back as
 * `lore_entry`. Keys are in lower case because words are lowered before the lookup.
 */
const CONTENT_SELECTION_KIND_ALIASES = new Map<string, ContentKind>(
  Object.entries({
    fullnovel: 'full_novel',
    full_novel: 'full_novel',
    novel: 'full_novel',
    story: 'full_novel',
    act: 'act',
    chapter: 'chapter',
    scene: 'scene',
    label: 'label',
    note: 'note',
    notes: 'note',
    lore: 'lore_entry',
    lore_entry: 'lore_entry',
  }),
);

// Export

export function encodePrompt(prompt: Prompt, libraryId: string | null): string {
  const { name, description = null, type, nsfw, inputs = [], messages = [] } = prompt;
  const { libraryPromptId = null, libraryPromptVersion = null } = prompt;
  // Inputs are written twice: in a simple form for other programs and in full for this one, which
  // prefers the full form when it reads them. Without inputs or a library link the whole
  // `tamberlyn` part is left out, as JSON drops undefined values.
  const document: PromptExchangeDocument = {
    name,
    description,
    type,
    nsfw,
    messages: messages.map(({ role, content }) => ({ type: role, text: content })),
    inputs: inputs.map(toSimpleInput),
    tamberlyn:
      libraryPromptId || inputs.length
        ? {
            libraryPromptId,
            libraryPromptLibraryId: libraryId,
            libraryPromptVersion,
            inputs: inputs.map(toFullInput),
          }
        : undefined,
  };
  return gzipSync(JSON.stringify(document)).toString('base64');
}

function namesOf(input: PromptInput) {
  return {
    key: inputKeyOf(input) || undefined,
    name: input.name,
    description: input.description ?? null,
  };
}

function toSimpleInput(input: PromptInput): SimpleInput {
  const names = namesOf(input);
  if (input.type !== 'content_selection') return names;
  const settings = (input.settings ?? {}) as ContentSelectionSettings;
  const kinds = Object.keys(EXPORTED_TYPE_NAMES) as ContentKind[];
  const types = kinds
    .filter((kind) => settings[kind]?.enabled === true)
    .map((kind) => EXPORTED_TYPE_NAMES[kind]);
  return {
    ...names,
    mode: input.allowMultiple ? 'multiple' : undefined,
    types: types.length ? types : undefined,
  };
}

function toFullInput(input: PromptInput): FullInput {
  const { type, required, allowMultiple, showInTweakerOnly, settings = null } = input;
  return { ...namesOf(input), type, required, allowMultiple, showInTweakerOnly, settings };
}

// Import

export function decodePrompt(encoded: string): PromptExchangeDocument {
  // Whitespace carries no data in base64, and removing it also lets a text of blanks alone be
  // reported as empty.
  const line = z.string().parse(encoded).replace(/\s/g, '');
  if (!line) throw new Error('Import string is empty. Please paste the copied value from the other service.');
  // Decoding base64 does not throw on odd characters in Node, so a wrong text fails in the
  // unpacking. Passing the size limit throws there too and gives the same message.
  const json = withReadableError(
    () => gunzipSync(Buffer.from(line, 'base64'), { maxOutputLength: MAX_DOCUMENT_BYTES }).toString('utf8'),
    'Failed to decode imported prompt string.',
    'Unable to decode prompt import. Double-check that you copied the entire value.',
  );
  const value = withReadableError(
    () => JSON.parse(json),
    'Imported prompt JSON parsing failed.',
    'The imported data is not valid JSON. Please ensure you copied the correct string.',
  );
  // Stands outside the wrapper, so that the writer sees its own message with the numbers. It comes
  // before the schema, which would otherwise go through the many parts first.
  refuseTooMany(value);
  return withReadableError(
    () => {
      // Depth is checked before the schema walks the value. The message of this error only reaches
      // the log.
      refuseTooDeep(value);
      return PromptExchangeDocument.parse(value);
    },
    'Imported prompt schema validation failed.',
    'The imported prompt structure is not recognized. Please verify the export format.',
  );
}

function refuseTooMany(value: unknown) {
  // The value is still unchecked JSON. `Object` turns null or a missing part into an empty object,
  // so taking it apart does not throw.
  const { messages, inputs, tamberlyn } = Object(value);
  const lists = [messages, inputs, ...Object.values(Object(tamberlyn))].filter(Array.isArray);
  // The 0 is the result when there are no lists. 500 parts pass and 501 are refused.
  const longest = Math.max(0, ...lists.map(({ length }) => length));
  if (longest > MAX_PARTS)
    throw new Error(
      `The imported prompt has ${longest} parts. ${MAX_PARTS} are the most that a prompt can have.`,
    );
}

/** Runs a step whose error goes to the log. The writer gets a readable message instead. */
function withReadableError<Result>(step: () => Result, logged: string, message: string): Result {
  try {
    return step();
  } catch (error) {
    log.error(logged, error);
    throw new Error(message);
  }
}

/** Converts an imported document to a prompt, linked to the library prompts and connections of this installation. */
export function toImportedPrompt(db: Database, document: PromptExchangeDocument): WholePrompt {
  const { description, nsfw, messages = [], inputs = [], tamberlyn } = document;
  const fullInputs = tamberlyn?.inputs ?? [];
  const type = normalizePromptType(document.type);
  // A component gets a free name and no library link; other types keep their name and may be
  // linked. Inputs with a blank name are dropped but still count for the position: “A”, a blank
  // and “B” give positions 0 and 2.
  return {
    ...(type === 'component'
      ? { name: freeComponentName(db, document.name) }
      : { name: document.name, ...resolveImportedLibraryPrompt(db, tamberlyn) }),
    description,
    type,
    nsfw,
    messages: messages.map(({ type, text, content }, position) => ({
      position,
      role: normalizeMessageRole(type),
      content: text ?? content ?? '',
    })),
    inputs: (fullInputs.length ? fullInputs : inputs.map(importedInputToFullInput)).flatMap(
      ({ name, ...input }, position) => (name.trim() ? [{ ...input, name: name.trim(), position }] : []),
    ),
    models: resolveImportedModelRecords(db, tamberlyn?.models ?? []),
  };
}

/**
 * Finds an unused name. Prompts include components by name, so an imported one must not replace a component that the
 * writer has.
 */
function freeComponentName(db: Database, name: string): string {
  let free = name;
  // The number is added to the first name, not to the last try. If “Rain” and “Rain (2)” are
  // taken, the result is “Rain (3)”. Components of the library count as taken too.
  for (let copy = 2; findComponent(db, free); copy += 1) free = `${name} (${copy})`;
  return free;
}

function normalizePromptType(type: string | undefined): PromptType {
  if (!type) return 'chat';
  // Runs of other characters become one underscore, so “Scene Beat” is looked up as “scene_beat”.
  // A missing type has become a chat above, without a warning.
  const parsed = PromptType.safeParse(type.toLowerCase().replace(/[^a-z0-9]+/g, '_'));
  if (!parsed.success) log.warn(`Unknown type "${type}" of an imported prompt: it becomes a chat prompt.`);
  return parsed.data ?? 'chat';
}

function normalizeMessageRole(type: string | undefined): PromptMessageRole {
  const parsed = PromptMessageRole.safeParse(type?.toLowerCase());
  if (!parsed.success) log.warn(`Unknown role "${type}" in an imported prompt: it becomes a system message.`);
  return parsed.data ?? 'system';
}

function importedInputToFullInput({ types, mode, ...names }: SimpleInput): FullInput {
  // Without types there is nothing to select from, so the input takes custom text instead.
  if (!types?.length) {
    const settings = { allowCustom: true, allowDropdown: false, placeholder: null };
    return { ...names, type: 'custom_content', settings };
  }
  return {
    ...names,
    type: 'content_selection',
    allowMultiple: mode?.toLowerCase() === 'multiple',
    settings: parseImportedContentTypes(types),
  };
}

function parseImportedContentTypes(types: string[]): ContentSelectionSettings | null {
  // An unknown word is logged and skipped. Two words for one kind, such as `novel` and `story`,
  // end in one setting, and if no word is known the result is null.
  const entries = types.flatMap((word) => {
    const kind = CONTENT_SELECTION_KIND_ALIASES.get(word.toLowerCase());
    if (!kind) log.warn(`Unknown kind of content "${word}" in an imported prompt.`);
    return kind ? [[kind, { enabled: true, ...ALLOW_ALL_SETTINGS[kind] }] as const] : [];
  });
  return entries.length ? Object.fromEntries(entries) : null;
}

function resolveImportedLibraryPrompt(
  db: Database,
  { libraryPromptId, libraryPromptLibraryId, libraryPromptVersion }: PromptExchangeDocument['tamberlyn'] = {},
): Pick<WholePrompt, 'libraryPromptId' | 'libraryPromptVersion'> {
  const { id, libraryId } = promptLibraryTable;
  const library = db.select({ id, libraryId }).from(promptLibraryTable).all();
  const found =
    library.find((prompt) => prompt.id === libraryPromptId) ??
    library.find((prompt) => prompt.libraryId === libraryPromptLibraryId);
  // The version is taken from the document, not from the library row that was found.
  return found ? { libraryPromptId: found.id, libraryPromptVersion } : {};
}

/**
 * Matches the models to this installation's connections. Their ids differ between installations, so the name is tried
 * next.
 */
function resolveImportedModelRecords(
  db: Database,
  models: ModelChoice[],
): NonNullable<WholePrompt['models']> {
  if (!models.length) return [];
  const connections = db.select().from(llmProvidersTable).all();
  return models.flatMap((model, index) => {
    // A missing position falls back to the place in the imported list, counted with the models
    // that are skipped.
    const { name = '', modelId, position = index, settings = {} } = model;
    const { connectionId, connectionName, providerKey } = model;
    const named = connectionName ? connections.filter((other) => other.name === connectionName) : [];
    // Goes from sure to less sure: the same id, then the same name and provider, then the name
    // alone if only one connection bears it. With two connections called “Home” and no matching
    // provider, the model is skipped rather than given to either.
    const found =
      connections.find((other) => other.id === connectionId) ??
      named.find((other) => other.providerKey === providerKey) ??
      (named.length === 1 ? named[0] : undefined);
    if (found) return [{ name, connectionId: found.id, modelId: modelId || null, position, settings }];
    log.warn(`Skipped model ${name || modelId || `#${index + 1}`}: no matching connection was found.`);
    return [];
  });
}
