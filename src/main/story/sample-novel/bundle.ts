/*
 * Reads a sample novel in one language from YAML and Markdown files into a single object. The
 * manifest must list the language before its folder is opened. Lore, notes and scenes are folders
 * of Markdown files with YAML fields at the top, and the text of a scene is parsed further into
 * blocks. A missing YAML file throws, while a missing folder of records gives an empty list.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isJsonObject } from '#shared/json-object';
import type { LoreAiContextMode, LoreAiVisibility } from '#shared/records/lore';
import type { PointOfView, StructureMode } from '#shared/records/novels';
import { parseSampleDirectives, type SampleDirectiveBlock } from './directives';
import { parseYaml } from './yaml';

/** The folder of the sample novels. Each has a folder there, with one folder for each language. */
export const SAMPLE_DATA_FOLDER = 'sample-data';

/**
 * The files of a sample novel. Their records refer to each other by keys. Missing or wrong values are not checked
 * here, but refused by the database.
 */
export interface SampleBundle {
  novel: {
    title: string;
    author?: string;
    tense?: string;
    language?: string;
    structureMode?: StructureMode;
    pov?: PointOfView;
    novelLabels?: string[];
    loreGroups?: { id: string; name: string; color?: string; tags?: string[] }[];
    acts?: SampleHeading[];
    chapters?: (SampleHeading & { actId: string })[];
  };
  labels: {
    labels?: { id: string; label: string; color?: string; position?: number }[];
    sceneLabels?: Record<string, string[]>;
  };
  loreFields: { fields?: SampleLoreField[] };
  lore: (SampleLoreEntry & { body: string })[];
  notes: { id: string; name?: string; favourite?: boolean; body: string }[];
  scenes: (SampleScene & { blocks: SampleDirectiveBlock[] })[];
}

interface SampleHeading {
  id: string;
  title: string;
  numerate?: boolean;
  position?: number;
}

interface SampleLoreField {
  id: string;
  name: string;
  type: string;
  aiContext?: LoreAiContextMode;
  showInList?: boolean;
  collects?: string[];
  options?: { id: string; label: string; color?: string; position?: number }[];
}

interface SampleLoreEntry {
  id: string;
  type?: string;
  color?: string;
  name?: string;
  notes?: string;
  tracking?: LoreAiVisibility;
  promptInclusions?: string[];
  aliases?: string[];
  tags?: string[];
  /** The values of the custom fields: a text or selected options. */
  details?: Record<string, { markdown?: string; select?: string[] }>;
  relations?: string[];
}

interface SampleScene {
  id: string;
  subtitle?: string;
  summary?: string;
  position?: number;
  includeInContext?: boolean;
  chapterId: string;
  pov?: PointOfView;
  labels?: string[];
  linkedLore?: string[];
}

export function readSampleBundle(dataFolder: string, bundleId: string, locale: string): SampleBundle {
  const bundle = join(dataFolder, folderName(bundleId));
  const { locales } = readYaml<{ locales?: unknown }>(join(bundle, 'manifest.yaml'));
  // The manifest decides, so a language folder that it does not list is refused. Its content is
  // unknown, hence the check for an array.
  if (!Array.isArray(locales) || !locales.includes(locale)) {
    throw new Error(`Sample bundle "${bundleId}" does not support locale "${locale}".`);
  }
  const folder = join(bundle, folderName(locale));
  // Scenes give up their path once the parser has received it, while lore and notes still carry it
  // at run time, though the type does not mention it.
  return {
    novel: readYaml(join(folder, 'novel.yaml')),
    labels: readYaml(join(folder, 'labels.yaml')),
    loreFields: readYaml(join(folder, 'lore-fields.yaml')),
    lore: readRecords(join(folder, 'lore')),
    notes: readRecords(join(folder, 'notes')),
    scenes: readRecords<SampleScene>(join(folder, 'scenes')).map(({ body, path, ...scene }) => ({
      ...scene,
      blocks: parseSampleDirectives(body, path),
    })),
  };
}

/** Checks the name of a bundle, which a page has sent. It must not be a path. */
function folderName(name: string): string {
  // Both kinds of slash are refused on any platform: 'a/b' and 'a\b' throw, 'a.b' passes. The
  // message starts like Node's own for a missing file.
  if (name !== '.' && name !== '..' && !/[/\\\0]/.test(name)) return name;
  throw new Error(`ENOENT: no such sample bundle, '${name}'`);
}

/**
 * The type parameter is a mere cast. The code checks that the file holds an object, not which
 * fields it has.
 */
function readYaml<Contents>(path: string): Contents {
  const value: unknown = parseYaml(readFileSync(path, 'utf8'));
  if (!isJsonObject(value)) throw new Error(`Expected YAML object in ${basename(path)}.`);
  return value as Contents;
}

type WithBody<Fields> = Fields & { body: string; path: string };

/** Reads the Markdown files of a folder and its subfolders, sorted by name. */
function readRecords<Fields>(folder: string): WithBody<Fields>[] {
  if (!existsSync(folder)) return [];
  // Sorting happens within each folder, and a subfolder's records take the place of its name:
  // a.md, b/x.md, c.md. Files with other endings are skipped.
  return readdirSync(folder, { withFileTypes: true })
    .sort((one, other) => one.name.localeCompare(other.name))
    .flatMap((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return readRecords<Fields>(path);
      return entry.name.endsWith('.md') ? [readRecord<Fields>(path)] : [];
    });
}

function readRecord<Fields>(path: string): WithBody<Fields> {
  const opening = '---\n';
  const closing = '\n---\n';
  // Windows line ends become plain ones first, since both markers contain '\n' and would not match
  // otherwise.
  const text = readFileSync(path, 'utf8').replace(/\r\n?/g, '\n');
  if (!text.startsWith(opening)) throw new Error(`${path} is missing YAML frontmatter.`);
  // In '---\nid: a\n---\nHi' the search starts at 4 and finds 9, so the fields are 'id: a' and the
  // body starts at 14. The first match ends the block, so later '---' lines belong to the body. A
  // closing line without a line break after it is not found.
  const end = text.indexOf(closing, opening.length);
  if (end < 0) throw new Error(`${path} has an unterminated YAML frontmatter block.`);
  const fields: unknown = parseYaml(text.slice(opening.length, end));
  if (!isJsonObject(fields)) throw new Error(`${path} must be a YAML object.`);
  // Body and path come after the spread, so fields of the same name in the file cannot replace
  // them.
  return { ...(fields as Fields), body: text.slice(end + closing.length).trim(), path };
}
