/*
 * Checks `loreText` on a small made-up novel whose entries cover the cases that are dropped as
 * well as those that are written. The builders fill in the fields that the code reads, and the
 * expected blocks show their order.
 */
import { expect, test } from 'vitest';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import { loreText } from './lore-text';

const entry = (id: string, more: object) =>
  ({
    id,
    name: id,
    type: 'character',
    state: 'active',
    aliases: [],
    tags: [],
    ...more,
  }) as unknown as LoreEntry;
const detail = (id: string, type: string, more = {}) =>
  ({ id, name: id, type, collects: [], ...more }) as unknown as LoreField;
const fieldValue = (loreFieldId: string, content: object) => ({ loreFieldId, content });

/**
 * Mara stores Role before Allies, yet the export follows the order of this list.
 */
const details = [
  detail('Allies', 'lore_reference'),
  detail('Role', 'dropdown', { selectOptions: [{ id: 'lead', label: 'Protagonist' }] }),
  detail('Trade', 'line'),
];
/**
 * Weir is of a type that is not exported but still gives its name to a reference. The id 'gone'
 * matches no entry, and Trade is empty, so neither leaves a trace.
 */
const entries = [
  entry('Mara', {
    aliases: ['Old Mara', 'M.'],
    description: '<p>She <strong>rows</strong>.</p>',
    notes: 'Dies in the end.',
    loreEntriesToLoreFields: [
      fieldValue('Role', { select: { values: ['lead'] } }),
      fieldValue('Allies', { reference: { entryIds: ['Weir', 'gone'] } }),
      fieldValue('Trade', { textarea: { contents: '' } }),
    ],
  }),
  entry('Tom', { state: 'archived' }),
  entry('Weir', { type: 'location' }),
];
/**
 * Gives the last part of the key and then the values: `search.sidebar.preview.aliases` with its
 * names becomes 'aliases Old Mara, M.'.
 */
const translate = (key: string, values = {}) => [key.split('.').at(-1), ...Object.values(values)].join(' ');

test('an export has the entries of the chosen types with all their fields, but no archived ones', () => {
  const text = loreText({ title: 'The Weir', entries, types: ['character'], details }, translate);
  expect(text.split('\n\n')).toEqual([
    '# The Weir',
    '## character',
    '### Mara',
    'aliases Old Mara, M.',
    'She **rows**.',
    '#### Allies',
    'Weir',
    '#### Role',
    'Protagonist',
    '#### notes',
    'Dies in the end.\n',
  ]);
});
