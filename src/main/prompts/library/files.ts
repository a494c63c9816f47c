/*
 * Turns the folder of prompt files into rows for four database tables. loadPromptLibraryFiles
 * checks the manifest, has an Entry read each listed prompt, and then compares the dependencies
 * with the manifest. Nothing is stored here, and the first problem throws, so a caller gets either
 * the whole library or none of it. Row ids are built from library ids, input keys and file names,
 * so the same files give the same ids on every load.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'yaml';
import type { z } from 'zod';
import { LIBRARY_PROMPT_ID_PREFIX } from '#shared/prompts/includes';
import type {
  promptLibraryDependenciesTable,
  promptLibraryInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
} from '../../storage/schema';
import {
  type LibraryPromptInputMeta,
  LibraryPromptLocale,
  LibraryPromptMeta,
  PromptLibraryManifest,
} from './file-schemas';

/**
 * The intersection makes `id` required, whatever the table's insert type says, because the rows
 * built here carry ids made from names.
 */
type Row<Table extends { $inferInsert: unknown }> = Table['$inferInsert'] & { id: string };
/**
 * `settings` has to be omitted first: intersecting the table's own type with `unknown` would leave
 * the table's type in place.
 */
type InputRow = Omit<Row<typeof promptLibraryInputsTable>, 'settings'> & { settings: unknown };
type MessageRow = Row<typeof promptLibraryMessagesTable>;

/** The database rows of the library, in the order of its manifest. */
export interface PromptLibraryFiles {
  promptLibraryPrompts: Row<typeof promptLibraryTable>[];
  /** `settings` is not yet the JSON text that the table stores. */
  promptLibraryInputs: InputRow[];
  promptLibraryMessages: MessageRow[];
  promptLibraryDependencies: Row<typeof promptLibraryDependenciesTable>[];
}

const PROMPT_LIBRARY_FOLDER = 'prompt-library';

/** The library's folder: the first one that exists. */
export function findPromptLibrary(folders: string[]): string {
  // A folder without manifest.yaml is passed over, even if it is named like the library, and the
  // search goes on with the next.
  const library = folders
    .map((folder) => join(folder, PROMPT_LIBRARY_FOLDER))
    .find((folder) => existsSync(join(folder, 'manifest.yaml')));
  if (!library) throw new Error(`Bundled prompt library not found in ${PROMPT_LIBRARY_FOLDER}.`);
  return library;
}

export function loadPromptLibraryFiles(root: string): PromptLibraryFiles {
  const { defaultLocale, locales, prompts } = readYaml(join(root, 'manifest.yaml'), PromptLibraryManifest);
  if (!locales.includes(defaultLocale)) {
    throw new Error(`Prompt library manifest default locale "${defaultLocale}" is not listed in locales.`);
  }
  // indexOf finds the first place of an id, so just the later repeats remain. Repeated ids would
  // lead to several rows with the same id.
  const repeated = prompts.filter((id, index) => prompts.indexOf(id) !== index);
  if (repeated.length) {
    throw new Error(`Prompt library manifest contains duplicate library ids: ${repeated.join(', ')}`);
  }

  const entries = prompts.map((id) => new Entry(join(root, 'prompts', id), id, defaultLocale).read());
  for (const { prompt, dependencyIds } of entries) {
    // The manifest decides, not the disk: a prompt whose folder exists but which is not listed
    // counts as missing. The order in the manifest does not matter, so a prompt may depend on a
    // later one.
    const missingId = dependencyIds.find((id) => !prompts.includes(id));
    if (missingId === undefined) continue;
    throw new Error(`Prompt library entry "${prompt.id}" depends on missing prompt "${missingId}".`);
  }
  return {
    promptLibraryPrompts: entries.map(({ prompt }) => prompt),
    promptLibraryInputs: entries.flatMap(({ inputs }) => inputs),
    promptLibraryMessages: entries.flatMap(({ messages }) => messages),
    promptLibraryDependencies: entries.flatMap(({ dependencies }) => dependencies),
  };
}

/** Reads one prompt of the library from its folder. */
class Entry {
  private readonly promptLibraryId: string;

  constructor(
    private readonly folder: string,
    private readonly id: string,
    private readonly locale: string,
  ) {
    // The id is added as written, giving `prompt_lib_scene-beat` with its hyphen, whereas partId
    // turns the same id into `scene_beat`.
    this.promptLibraryId = LIBRARY_PROMPT_ID_PREFIX + id;
  }

  /**
   * Joins prompt.yaml, which holds the structure, with the locale file, which holds names, labels
   * and the list of messages. `dependencyIds` carries the plain ids for the caller's check against
   * the manifest; `dependencies` holds the finished rows.
   */
  read() {
    const metaFile = join(this.folder, 'prompt.yaml');
    const localeFile = join(this.folder, 'locales', `${this.locale}.yaml`);
    // Checking first gives an error that names the entry, in place of the file system's own.
    if (!existsSync(metaFile)) throw this.failure('is missing prompt.yaml');
    if (!existsSync(localeFile)) throw this.failure(`is missing locales/${this.locale}.yaml`);
    const { libraryId, inputs, dependencies, ...meta } = readYaml(metaFile, LibraryPromptMeta);
    const texts = readYaml(localeFile, LibraryPromptLocale);
    // Both ids are used below, `libraryId` in the prompt's row and `this.id` in the ids of its
    // parts, so they must agree.
    if (libraryId !== this.id) throw this.failure(`has mismatched libraryId "${libraryId}"`);

    // Naming the fields keeps `schemaVersion` out of the row.
    const { type, category, nsfw, version, changelog, autoAdd } = meta;
    const { name, description = null } = texts;
    const id = this.promptLibraryId;
    return {
      prompt: { id, libraryId, name, description, type, category, nsfw, version, changelog, autoAdd },
      inputs: this.inputs(inputs, texts.inputs),
      messages: texts.messages.map((message, position) => this.message(message, position)),
      dependencyIds: dependencies,
      dependencies: dependencies.map((dependency, position) => ({
        id: this.partId('pldep', dependency),
        promptLibraryId: id,
        dependencyPromptLibraryId: LIBRARY_PROMPT_ID_PREFIX + dependency,
        position,
      })),
    };
  }

  private inputs(inputs: LibraryPromptInputMeta[], texts: LibraryPromptLocale['inputs']): InputRow[] {
    const keys = inputs.map(({ key }) => key);
    return inputs.map(({ settings, ...input }, position) => {
      const { key } = input;
      // An index below the own position means an earlier input has this key. For `targetLength,
      // lore, lore` the third input finds index 1, which is less than 2, and throws.
      if (keys.indexOf(key) < position) throw this.failure(`contains duplicate input key "${key}"`);
      const text = own(texts, key);
      if (!text) throw this.failure(`is missing locale metadata for input "${key}"`);
      const labelOf = (option: string) => {
        // Compared with undefined, so an empty label is accepted and only a missing one fails.
        const label = own(text.options, option);
        if (label !== undefined) return label;
        throw this.failure(`is missing locale option label for "${key}.${option}"`);
      };
      return {
        ...input,
        id: this.partId('plinput', key),
        promptLibraryId: this.promptLibraryId,
        position,
        name: text.label,
        description: text.description ?? null,
        settings: labelOptions(settings, labelOf),
      };
    });
  }

  private message({ role, file }: LibraryPromptLocale['messages'][number], position: number): MessageRow {
    const path = join(this.folder, 'locales', this.locale, file);
    if (!existsSync(path)) throw this.failure(`is missing message file "${file}"`);
    // The ending goes in any letter case: `sceneBeatV2.TAMBERPROMPT.MD` leads to
    // `plmsg_scene_beat_scene_beat_v2`.
    const id = this.partId('plmsg', file.replace(/\.tamberprompt\.md$/i, ''));
    // `\r\n?` takes CRLF as one line end and also a lone CR. Only the end is trimmed, so
    // indentation on the first line survives.
    const content = readFileSync(path, 'utf8').replace(/\r\n?/g, '\n').trimEnd();
    return { id, promptLibraryId: this.promptLibraryId, position, role, content };
  }

  private partId(kind: string, name: string): string {
    return `${kind}_${toSnakeId(this.id)}_${toSnakeId(name)}`;
  }

  private failure(problem: string): Error {
    return new Error(`Prompt library entry "${this.id}" ${problem}.`);
  }
}

/**
 * Replaces each option by just its id and label, so other fields of an option are lost, while the
 * remaining settings are kept. Without an options list the settings return unchanged, with null
 * for undefined.
 */
function labelOptions(settings: unknown, labelOf: (key: string) => string): unknown {
  const options = (settings as { options?: unknown } | null | undefined)?.options;
  if (!Array.isArray(options)) return settings ?? null;
  return { ...(settings as object), options: options.map(({ key }) => ({ id: key, label: labelOf(key) })) };
}

/** Reads a value by its key. A key such as "constructor" must not find what every object has. */
function own<Value>(values: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(values, key) ? values[key] : undefined;
}

/**
 * The schema also fills in defaults, hence the output type. A file of the wrong shape throws here.
 */
function readYaml<Schema extends z.ZodType>(path: string, schema: Schema): z.output<Schema> {
  return schema.parse(parse(readFileSync(path, 'utf8')));
}

/**
 * Word borders are marked while the capitals still exist, and lowercasing comes last. Each run of
 * other characters shrinks to one underscore before the ends are trimmed, so one at each end is
 * all there can be: `__Chat  (default)!` becomes `_Chat_default_`, then `Chat_default`, then
 * `chat_default`.
 */
export function toSnakeId(text: string): string {
  return text
    .replace(/([a-z0-9])(?=[A-Z])/g, '$1_')
    .replace(/[^A-Za-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
    .toLowerCase();
}
