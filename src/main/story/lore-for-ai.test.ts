/*
 * Checks that `readLoreForAi` leaves out hidden entries, fields, text blocks and notes, and that
 * its audience settings bring some of them back. The test fills a database with one entry or field
 * for each rule and reads it twice, first with the defaults and then for an NSFW prompt with a
 * freshly written entry.
 */
import { expect, test } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import {
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldsTable,
  novelsTable,
  seriesTable,
} from '../storage/schema';
import { readLoreForAi } from './lore-for-ai';

/**
 * `block` can be used before its definition because function declarations are hoisted; a const
 * would fail here.
 */
const hidden = { type: 'collapsible', attrs: { hideFromAi: true }, content: [block('She is the killer.')] };
/**
 * The hidden block sits inside a visible one, so the filter has to descend into nested content.
 */
const visible = { type: 'collapsible', attrs: { hideFromAi: false }, content: [block('She rows.'), hidden] };

function block(text: string) {
  return { type: 'paragraph', content: [{ type: 'text', text }] };
}

test('models see the lore without the parts that the writer hides from them', () => {
  const { db } = createTestDatabase();
  insertSmallNovel(db);
  db.insert(seriesTable).values({ id: 'series', title: 'Rivers' }).run();
  db.update(novelsTable).set({ seriesId: 'series' }).run();
  const text = JSON.stringify({ type: 'doc', content: [visible] });
  const novelId = 'novel';
  // Ann belongs to the novel and River to its series. The others must be missing at first: one is
  // hidden, one archived and one has neither novel nor series.
  db.insert(loreEntriesTable)
    .values([
      { id: 'ann', name: 'Ann', description: text, notes: 'Private.', novelId },
      { id: 'river', name: 'River', seriesId: 'series' },
      { id: 'secret', name: 'Secret', aiVisibility: 'hidden', novelId },
      { id: 'old', name: 'Old', state: 'archived', novelId },
      { id: 'foreign', name: 'Foreign' },
    ])
    .run();
  const details = {
    always: 'always',
    never: 'never',
    nsfw: 'nsfw',
    gone: 'always',
    friends: 'always',
  } as const;
  // The key serves as both id and name of the field. The field `gone` would be visible by its
  // setting, so only its archived state can exclude it.
  for (const [id, aiContext] of Object.entries(details)) {
    const state = id === 'gone' ? 'archived' : 'active';
    db.insert(loreFieldsTable).values({ id, name: id, type: 'text', aiContext, state, novelId }).run();
    const content =
      id === 'friends'
        ? { reference: { entryIds: ['river', 'secret', 'old'] } }
        : { textarea: { contents: text } };
    db.insert(loreEntriesToLoreFields).values({ loreEntryId: 'ann', loreFieldId: id, content }).run();
  }

  const lore = readLoreForAi(db, novelId);
  expect(lore.entries.map(({ id }) => id)).toEqual(['ann', 'river']);
  expect(lore.fields.map(({ id }) => id).sort()).toEqual(['always', 'friends']);
  expect(lore.entries[0]!.fields).toMatchObject({ friends: { reference: { entryIds: ['river'] } } });
  // All five values count here, including those of the hidden and the archived field.
  expect(lore.entries[0]!.detailIds).toHaveLength(5);
  const everything = JSON.stringify(lore);
  expect(everything).toContain('She rows.');
  expect(everything).not.toMatch(/killer|Private/);

  const forNsfw = readLoreForAi(db, novelId, { isNsfw: true, writtenEntryIds: ['secret'] });
  expect(forNsfw.entries.map(({ id }) => id)).toEqual(['ann', 'river', 'secret']);
  // The NSFW setting adds just the one field; `never` and `gone` stay out.
  expect(Object.keys(forNsfw.entries[0]!.fields).sort()).toEqual(['always', 'friends', 'nsfw']);
});
