/*
 * Seeds custom lore fields with their options, then lore entries for a novel and its series, and
 * finally the values that some entries have in those fields. The static tables refer to fields and
 * options by name, while the database gives these their ids during the run. Two maps, filled while
 * the fields are inserted, translate the names, so the fields have to come before the values.
 * Entry ids are fixed instead, which lets values and tests name an entry directly.
 */
import type { LoreFieldInput, LoreFieldType } from '#shared/records/lore';
import type { Database } from '../storage/database';
import { loreEntriesToLoreFields } from '../storage/schema';
import type { TestFactories } from './factories';

/** Ids of the entries. They are the same in every run, so that tests can use them. */
const fixtureId = (number: number) => `c3a1e5b0-7d42-4f6e-8b19-5e0d2a9f4c0${number}`;

/**
 * The number becomes the last digit of the id, so this one ends in 4c01. The prefix leaves room
 * for one digit: a number above 9 would make the id longer than a UUID.
 */
export const FIRST_CHARACTER_ID = fixtureId(1);
const SECOND_CHARACTER_ID = fixtureId(2);

/**
 * Adds what the tables need beyond the shared input type. Options matter for dropdowns, and their
 * color may be left out, as in Story Role.
 */
interface FixtureField extends LoreFieldInput {
  type: LoreFieldType;
  options?: { label: string; color?: string }[];
}

/**
 * Names must be unique here, and option labels must be unique across all fields, because seedLore
 * looks both up by their text alone. A second dropdown with a "Protagonist" option would replace
 * the first one's id in the map.
 */
const fields: FixtureField[] = [
  {
    name: 'Physical Appearance',
    type: 'line',
    aiContext: 'nsfw',
    collects: ['character', 'location', 'object'],
  },
  { name: 'Backstory', type: 'text', aiContext: 'always', collects: [] },
  {
    name: 'Story Role',
    type: 'dropdown',
    aiContext: 'never',
    showInList: true,
    collects: ['character', 'location', 'object', 'other'],
    options: [{ label: 'Protagonist' }, { label: 'Antagonist' }],
  },
  {
    name: 'Pronouns',
    type: 'dropdown',
    aiContext: 'always',
    collects: ['character'],
    options: [
      { label: 'He/Him', color: 'blue' },
      { label: 'She/Her', color: 'pink' },
      { label: 'They/Them', color: 'purple' },
    ],
  },
  { name: 'Architectural Style', type: 'line', aiContext: 'always', collects: ['location', 'object'] },
  { name: 'Character Allegiance', type: 'line', aiContext: 'always', collects: ['character'] },
];

/**
 * These belong to the novel itself and use the numbers 1 to 5. A new entry needs a number that
 * neither this list nor the next one uses.
 */
const entriesOfNovel = [
  {
    id: FIRST_CHARACTER_ID,
    type: 'character',
    name: 'Maren Quill',
    aliases: ['the keeper'],
    tags: ['lighthouse'],
    notes: 'Never seen without her gloves.',
    description: '<p>Keeper of the lighthouse at Ellery, and the only one who knows where its beam ends.</p>',
  },
  {
    id: SECOND_CHARACTER_ID,
    type: 'character',
    name: 'Odile Farrow',
    aliases: ['the harbormaster', 'Odile'],
    description: '<p>Harbormaster of Ellery. She would like the ships back.</p>',
  },
  {
    id: fixtureId(3),
    type: 'object',
    name: 'The Salt Compass',
    aliases: ['the compass'],
    description: '<p>A compass that points to whatever was lost last.</p>',
  },
  {
    id: fixtureId(4),
    type: 'lore',
    name: 'The Inland Light',
    tags: ['lighthouse', 'mystery'],
    description: '<p>Since the spring the beam of the lighthouse has been turning toward the hills.</p>',
  },
  {
    id: fixtureId(5),
    type: 'lore',
    name: 'Harbor Law',
    description: '<p>Whoever lights a lamp for a ship owns a hundredth of what it carries.</p>',
  },
];

/**
 * These are stored with a seriesId and no novelId, and continue the numbering with 6 and 7.
 */
const entriesOfSeries = [
  {
    id: fixtureId(6),
    type: 'location',
    name: 'Ellery',
    aliases: ['the port'],
    description: '<p>A port of nine streets, all of which lead down to the water.</p>',
  },
  {
    id: fixtureId(7),
    type: 'subplot',
    name: 'The Missing Tide',
    notes: 'To be settled in the second book.',
    description: '<p>One morning in autumn the tide did not come in, and nobody wrote it down.</p>',
  },
];

/** Adds lore entries to a novel and its series. */
export function seedLore(
  db: Database,
  { loreFieldFactory, loreFieldSelectOptionFactory, loreEntryFactory }: TestFactories,
  { id: novelId, seriesId }: { id: string; seriesId: string | null },
): void {
  // Filled by the loop below and read when the values are written.
  const fieldIds = new Map<string, string>();
  const optionIds = new Map<string, string>();
  // Options are split off because they are rows in their own table; a field without them skips the
  // inner loop.
  for (const { options = [], ...field } of fields) {
    const { id: loreFieldId } = loreFieldFactory({ ...field, novelId });
    fieldIds.set(field.name, loreFieldId);
    options.forEach((option, position) => {
      // The position follows the order of the list, so among the pronouns "She/Her" gets 1.
      optionIds.set(option.label, loreFieldSelectOptionFactory({ ...option, position, loreFieldId }).id);
    });
  }
  for (const entry of entriesOfNovel) loreEntryFactory({ ...entry, novelId });
  for (const entry of entriesOfSeries) loreEntryFactory({ ...entry, seriesId });

  // The content of a value depends on the type of its field: text fields hold a textarea,
  // dropdowns a list of option ids.
  const text = (contents: string) => ({ textarea: { contents } });
  // A misspelled label is not caught here: the lookup gives undefined, which the assertion hides
  // from the compiler.
  const choice = (label: string) => ({ select: { values: [optionIds.get(label)!] } });
  // Each row names an entry, a field and a content. The field has to match a name in the list of
  // fields exactly.
  const values = [
    [SECOND_CHARACTER_ID, 'Physical Appearance', text('A small woman in a coat made for somebody taller.')],
    [SECOND_CHARACTER_ID, 'Pronouns', choice('She/Her')],
    [FIRST_CHARACTER_ID, 'Story Role', choice('Protagonist')],
    [
      FIRST_CHARACTER_ID,
      'Backstory',
      text('She came to Ellery to repair a lens. That was eleven years ago, and the lens is still cracked.'),
    ],
  ] as const;
  for (const [loreEntryId, field, content] of values) {
    const value = { loreEntryId, loreFieldId: fieldIds.get(field)!, content };
    db.insert(loreEntriesToLoreFields).values(value).run();
  }
}
