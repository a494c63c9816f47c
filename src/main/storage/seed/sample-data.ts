/*
 * Builds the rows of a sample novel as plain constants, typed by the insert types of their tables.
 * Ids come from a fixed pattern, which lets rows name each other before anything is stored. The
 * story texts are turned into editor documents on the way, with strings as paragraphs and beats as
 * nodes that carry a prompt. The exported object lists parents before the rows that refer to them,
 * so inserting its tables in that order satisfies the foreign keys.
 */
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { LIBRARY_PROMPT_ID_PREFIX } from '#shared/prompts/includes';
import type * as tables from '../schema';
import { DEFAULT_LANGUAGE_ROWS } from './languages';
import { SAMPLE_ENTRY_IDS, SAMPLE_STORY, type SampleBeat, type SampleSceneText } from './sample-story';

/** The library prompt that writes prose from a beat. */
export const DEFAULT_PROSE_PROMPT_ID = `${LIBRARY_PROMPT_ID_PREFIX}general_prose_generation`;

/** A fixed id, so that every new database has the same rows. `kind` is one hexadecimal digit per table. */
const sampleId = (kind: string, row: number) =>
  `5b1f0c66-0d7e-4c43-9a55-2f6f3f0b${kind}${String(row).padStart(3, '0')}`;

/**
 * The insert types leave the id optional where the column can generate one. Requiring it here
 * keeps a generated id from slipping into the sample.
 */
type Rows<Table extends { $inferInsert: unknown }> = (Table['$inferInsert'] & { id: string })[];
type Links<Table extends { $inferInsert: unknown }> = Table['$inferInsert'][];

const { keeper, inspector, station, gauge, clause, company } = SAMPLE_ENTRY_IDS;
/**
 * Gives an id that ends in 2f6f3f0b2001: the digit of the table, then the row padded to three
 * digits. Rows above 999 would make the last group longer than its twelve digits.
 */
const seriesId = sampleId('2', 1);
const novelId = sampleId('3', 1);

const series: Rows<typeof tables.seriesTable> = [
  { id: seriesId, title: 'My New Series', description: 'Stories from the dry worlds.' },
];

/**
 * The character in pov is stored inside JSON and is not checked by a foreign key, so the novel can
 * be inserted before its lore entries.
 */
const novels: Rows<typeof tables.novelsTable> = [
  {
    id: novelId,
    title: 'My New Novel',
    author: 'T. Amberlyn',
    seriesIndex: 'Book 1',
    publishedDate: null,
    tense: 'past',
    language: 'en-US',
    pov: { type: 'third_person', characterId: keeper },
    seriesId,
  },
];

const acts: Rows<typeof tables.actsTable> = ['The First Act', 'The Second Act', 'The Final Act'].map(
  (title, index) => ({ id: sampleId('4', index + 1), title, numerate: true, position: index + 1, novelId }),
);

/**
 * The position starts again at 1 in each act, while the id counts through the whole list:
 * 'Pressure Points' is first in act 2 but has row 4. The list must stay in the order of
 * SAMPLE_STORY, whose chapters are matched to these rows by index.
 */
const chapters: Rows<typeof tables.chaptersTable> = [
  { act: 1, title: 'Intro', position: 1 },
  { act: 1, title: 'Chapter 1', position: 2 },
  { act: 1, title: 'Gathering Threads', position: 3 },
  { act: 2, title: 'Pressure Points', position: 1 },
  { act: 3, title: 'Closing In', position: 1 },
  { act: 3, title: 'Final Reckoning', position: 2 },
].map(({ act, title, position }, index) => ({
  id: sampleId('5', index + 1),
  title,
  numerate: true,
  position,
  actId: sampleId('4', act),
}));

/**
 * Scene 2 of chapter 1 becomes row 12 and its id ends in 6012. A chapter has room for ten scenes;
 * an eleventh in chapter 1 would get row 21, the same as the first scene of chapter 2.
 */
const sceneId = (chapter: number, position: number) => sampleId('6', chapter * 10 + position);

/**
 * The index of the outer list selects the chapter, so the story must not have more groups than
 * there are chapters. Without a narrator, the && passes undefined or null on as it is, and no pov
 * object is built.
 */
const scenes: Rows<typeof tables.scenesTable> = SAMPLE_STORY.flatMap((texts, chapter) =>
  texts.map((text, index) => ({
    id: sceneId(chapter + 1, index + 1),
    summary: text.summary,
    content: toDocument(text),
    position: index + 1,
    includeInContext: true,
    chapterId: sampleId('5', chapter + 1),
    pov: text.narrator && { type: 'first_person', characterId: SAMPLE_ENTRY_IDS[text.narrator] },
  })),
);

/**
 * This and the two functions below are used by constants further up, which works because function
 * declarations are hoisted. As arrow functions in constants they would not be initialised in time.
 */
function toDocument({ text }: SampleSceneText): EditorDocument {
  return {
    type: 'doc',
    content: text.map((block) => (typeof block === 'string' ? paragraph(block) : toBeat(block))),
  };
}

function paragraph(text: string): DocumentNode {
  return { type: 'paragraph', attrs: { textAlign: null }, content: [{ type: 'text', text }] };
}

/**
 * The instruction becomes the content of the node, while the prompt and its inputs are attributes.
 * The prompt id starts with the library prefix, so collectBeatPromptRefs finds it and
 * rewriteBeatPromptRefs can replace it.
 */
function toBeat({ number, instruction, inputs }: SampleBeat): DocumentNode {
  const attrs = { id: sampleId('7', number), collapsed: false, prompt: DEFAULT_PROSE_PROMPT_ID, inputs };
  return { type: 'beat', attrs, content: [paragraph(instruction)] };
}

const novelPreferences: Links<typeof tables.novelPreferencesTable> = [
  { novelId, rememberViewPosition: true },
];

/**
 * Ids follow the order of the list. Row 4, 'Status: Draft', is named by number in scenesLabels, so
 * a label inserted above it would change which label those scenes get.
 */
const labels: Rows<typeof tables.labelsTable> = [
  { label: 'novel' },
  { label: 'scifi' },
  { label: 'Status: Idea', color: 'purple' },
  { label: 'Status: Draft', color: 'orange' },
  { label: 'Status: Edited', color: 'blue' },
  { label: 'Status: Finalized', color: 'green' },
  { label: 'Time: Past', color: 'gray' },
  { label: 'Time: Flashback', color: 'gray' },
  { label: 'Time: Present' },
  { label: 'Time: Flashforward', color: 'gray' },
  { label: 'Time: Future', color: 'gray' },
].map((label, index) => ({ id: sampleId('8', index + 1), ...label }));

/**
 * The short texts are wrapped in the same document form as scenes, with a single paragraph each.
 */
const notes: Rows<typeof tables.notesTable> = [
  { name: 'intro', text: 'Start with something on a dry planet that only makes sense if it rains.' },
  { name: 'outro', text: 'End on a nought. She should be pleased with how round it is.' },
].map(({ name, text }, index) => ({
  id: sampleId('9', index + 1),
  name,
  favourite: true,
  content: { type: 'doc', content: [paragraph(text)] },
  novelId,
}));

const loreGroups: Rows<typeof tables.loreGroupsTable> = [
  { name: 'New My Lore Category', color: 'purple' },
  { name: 'Category For Uncategorized', color: 'gray' },
].map((group, index) => ({ id: sampleId('a', index + 1), ...group, state: 'active', novelId }));

/**
 * In the map at the end, notes stands before the spread, so the keeper's own value wins and the
 * other entries get null. The properties after the spread are the same for all entries and would
 * override an entry's own.
 */
const loreEntries: Rows<typeof tables.loreEntriesTable> = [
  {
    id: keeper,
    type: 'character',
    name: 'Dario Quell',
    aliases: ['Dario', 'the keeper'],
    tags: ['station', 'secret'],
    description:
      'The sixth keeper of Kestrel Station. He is tidy, talkative when nervous, and the first person who ever made it rain on Halden. He has told no one.',
    notes: '',
  },
  {
    id: inspector,
    type: 'character',
    name: 'Ilse Maddox',
    aliases: ['the inspector'],
    tags: ['company', 'station', 'gray'],
    description:
      'An inspector who has closed thirty-one stations and has come to close one more. She counts things. She has never told a lie in the course of her work.',
  },
  {
    id: station,
    type: 'location',
    name: 'Kestrel Station',
    aliases: ['the station'],
    tags: [],
    description:
      'Nine salt towers, a pump house and a roof with a ladder, on a plain where nothing has ever grown. Six hundred settlers live in the valley below.',
  },
  {
    id: gauge,
    type: 'object',
    name: 'The Rain Gauge',
    aliases: [],
    tags: ['station', 'secret'],
    description:
      'A glass cylinder with a brass funnel, on the roof of the station. For forty years it has been read every morning, and every morning the keeper has written a nought in the book.',
  },
  {
    id: clause,
    type: 'other',
    name: 'The First Rain Clause',
    aliases: [],
    tags: ['company', 'secret'],
    description:
      'The last page of the settlers’ contract. On the day that it first rains on Halden, all land and all that is under the land goes to the company.',
  },
  {
    id: company,
    type: 'other',
    name: 'Halden Water',
    aliases: ['the company'],
    tags: ['company', 'antagonist'],
    description:
      'The firm that has paid for forty years of salt. It is patient and polite. It looks forward to the rain.',
  },
].map((entry) => ({
  notes: null,
  ...entry,
  color: null,
  aiVisibility: 'visible',
  promptInclusions: [],
  novelId,
}));

/**
 * These ids have names because the options and the values below refer to them. The fifth field has
 * its id inline, as no other row uses it.
 */
const role = sampleId('b', 1);
const pronouns = sampleId('b', 2);
const appearance = sampleId('b', 3);
const backstory = sampleId('b', 4);

/**
 * A field can hold values without naming the entry's type in collects: Backstory has an empty
 * list, yet both characters have a text for it below.
 */
const loreFields: Rows<typeof tables.loreFieldsTable> = [
  {
    id: role,
    name: 'Story Role',
    type: 'dropdown',
    aiContext: 'never',
    showInList: true,
    collects: ['character', 'location', 'object', 'other'],
    novelId,
  },
  {
    id: pronouns,
    name: 'Pronouns',
    type: 'dropdown',
    aiContext: 'always',
    collects: ['character'],
    novelId,
  },
  {
    id: appearance,
    name: 'Physical Appearance',
    type: 'text',
    aiContext: 'nsfw',
    collects: ['character', 'location', 'object'],
    novelId,
  },
  { id: backstory, name: 'Backstory', type: 'text', aiContext: 'always', collects: [], novelId },
  {
    id: sampleId('b', 5),
    name: 'Architectural Style',
    type: 'text',
    aiContext: 'never',
    collects: ['location', 'object'],
    novelId,
  },
];

/**
 * Values store the id of an option and not its label, so the ids are needed again when the entries
 * are filled in.
 */
const protagonist = sampleId('c', 1);
const antagonist = sampleId('c', 2);
const heHim = sampleId('c', 3);
const sheHer = sampleId('c', 4);
const loreFieldSelectOptions: Rows<typeof tables.loreFieldSelectOptionsTable> = [
  { id: protagonist, label: 'Protagonist', loreFieldId: role },
  { id: antagonist, label: 'Antagonist', loreFieldId: role },
  { id: heHim, label: 'He/Him', loreFieldId: pronouns },
  { id: sheHer, label: 'She/Her', loreFieldId: pronouns },
];

/**
 * The content of a value depends on the type of its field: a dropdown takes select with a list of
 * option ids, and a text field takes textarea with a string. The two have to be matched by hand,
 * since nothing in these rows ties the shape to the field.
 */
const choice = (option: string) => ({ select: { values: [option] } });
/**
 * The contents may be plain text or HTML. The keeper's backstory is plain, while the inspector's
 * texts have paragraph tags.
 */
const writing = (contents: string) => ({ textarea: { contents } });
const loreEntriesToFields: Rows<typeof tables.loreEntriesToLoreFields> = [
  { loreEntryId: keeper, loreFieldId: role, content: choice(protagonist) },
  { loreEntryId: keeper, loreFieldId: pronouns, content: choice(heHim) },
  {
    loreEntryId: keeper,
    loreFieldId: backstory,
    content: writing(
      'He was born on a ship and had never seen weather. He took the post because it came with a roof. In his second spring he changed the salt, without asking, and eleven days later it rained.',
    ),
  },
  { loreEntryId: inspector, loreFieldId: role, content: choice(antagonist) },
  { loreEntryId: inspector, loreFieldId: pronouns, content: choice(sheHer) },
  {
    loreEntryId: inspector,
    loreFieldId: appearance,
    content: writing(
      '<p>Gray coat, gray gloves, gray case. Very light eyes that rest on a thing until they have its number.</p>',
    ),
  },
  {
    loreEntryId: inspector,
    loreFieldId: backstory,
    content: writing(
      '<p>Her parents farmed a dry world for the company, and lost it on the day that it first rained.</p>',
    ),
  },
].map((value, index) => ({ id: sampleId('d', index + 1), ...value }));

/**
 * Each relation is stored in one direction only. The station names the keeper, for example, and no
 * row leads back from the keeper to the station.
 */
const relations: Links<typeof tables.loreEntriesRelations> = [
  { loreEntryId: inspector, relatedId: keeper },
  { loreEntryId: station, relatedId: keeper },
  { loreEntryId: company, relatedId: keeper },
  { loreEntryId: company, relatedId: inspector },
].map((relation) => ({ ...relation, relatedType: 'lore_entry' }));

/**
 * Puts 'Status: Draft' on the second and third scenes of chapter 1, with the scene ids ending in
 * 6012 and 6013.
 */
const scenesLabels: Links<typeof tables.scenesLabelsTable> = [2, 3].map((position) => ({
  sceneId: sceneId(1, position),
  labelId: sampleId('8', 4),
}));

/** The sample novel of development builds, table by table. */
export const SAMPLE_SEED_DATA = {
  series,
  novels,
  acts,
  chapters,
  scenes,
  novelPreferences,
  labels,
  languages: DEFAULT_LANGUAGE_ROWS,
  notes,
  loreGroups,
  loreEntries,
  loreFields,
  loreFieldSelectOptions,
  scenesLabels,
  novelsToLabels: labels.map(({ id }) => ({ novelId, labelId: id })),
  scenesToLoreEntries: [{ sceneId: sceneId(1, 2), loreEntryId: station }],
  loreEntriesRelations: relations,
  loreEntriesToLoreFields: loreEntriesToFields,
};
