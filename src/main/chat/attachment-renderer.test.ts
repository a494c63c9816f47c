/*
 * Checks which attachments reach the model and what text they become, by running the real renderer
 * on a small novel in a fresh test database. The setup before each test stores lore entries, a
 * note and scene details, and the tests pass references through one helper and compare the
 * snapshots or the whole context pack. Every test depends on that setup, and some change rows
 * first, so the database is created and closed around each one.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { EditorDocument } from '#shared/documents/index';
import type { ChatAttachmentRef, ChatAttachmentType } from '#shared/records/chat';
import type { StructureMode } from '#shared/records/novels';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import {
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldsTable,
  notesTable,
  scenesTable,
} from '../storage/schema';
import { ChatAttachmentRenderer } from './attachment-renderer';

/**
 * Reassigned before each test, so code that needs the database must read it inside a test or
 * helper, not while the module loads.
 */
let handles: ReturnType<typeof createTestDatabase>;

beforeEach(() => {
  handles = createTestDatabase();
  const { db } = handles;
  insertSmallNovel(db, { first: 'It rained.', second: '' });
  db.insert(loreEntriesTable)
    .values([
      { id: 'ann', name: 'Ann', type: 'character', novelId: 'novel', description: 'A <b>cook</b>.' },
      { id: 'bo', name: 'Bo', type: 'character', novelId: 'novel', aiVisibility: 'hidden' },
    ])
    .run();
  // There is no where clause, so both scenes of the novel get this summary, subtitle and point of
  // view.
  db.update(scenesTable)
    .set({
      summary: 'Rain & more\nrain.',
      subtitle: 'Arrival',
      pov: { type: 'first_person', characterId: 'ann' },
    })
    .run();
  // The sentence in this collapsible block is missing from the note text expected below, which
  // shows that sections marked this way are dropped.
  const hidden = {
    type: 'collapsible',
    attrs: { hideFromAi: true },
    content: paragraph('It was Ann.').content,
  };
  const content = { type: 'doc', content: [...paragraph('Who did it?').content!, hidden] } as EditorDocument;
  db.insert(notesTable).values({ id: 'plot', name: 'Plot', novelId: 'novel', content }).run();
});
afterEach(() => handles.sqlite.close());

function render(attachments: ChatAttachmentRef[], structureMode?: StructureMode, isNsfw?: boolean) {
  // The mode must be stored before rendering, because the renderer reads it from the novel's row
  // on each call. Without an argument the stored mode stays.
  if (structureMode) handles.sqlite.prepare('update novels set structure_mode = ?').run(structureMode);
  return new ChatAttachmentRenderer(handles.db).renderAttachments({ novelId: 'novel', attachments, isNsfw });
}
const attach = (type: ChatAttachmentType, entityId: string) => ({ type, entityId });

test('attachments are rendered once each, without hidden or deleted ones', () => {
  const { snapshots, contextPack } = render([
    attach('scene', 'first'),
    attach('note', 'plot'),
    attach('loreEntry', 'bo'),
    attach('scene', 'first'),
    attach('note', 'lost'),
  ]);
  // Five references give two snapshots: the repeated scene is merged, the entry "bo" is hidden and
  // the note "lost" has no row.
  expect(snapshots.map(({ title }) => title)).toEqual(['Chapter 1: Water - Scene 1: Arrival', 'Plot']);
  expect(contextPack).toBe(`<context_pack>
  <attachment type="scene" id="first" title="Chapter 1: Water - Scene 1: Arrival">
    <scene title="Chapter 1: Water - Scene 1: Arrival" actNumber="1" actTitle="One" chapterNumber="1" chapterTitle="Water" sceneNumber="1" subtitle="Arrival" pov="Ann">
      <summary>
      Rain & more
      rain.
      </summary>
      <manuscript>
      It rained.
      </manuscript>
    </scene>
  </attachment>
  <attachment type="note" id="plot" title="Plot">
    <note title="Plot">
    Who did it?
    </note>
  </attachment>
</context_pack>`);
  // When nothing can be rendered, the pack is an empty string and not an empty context_pack
  // element.
  expect(render([attach('loreEntry', 'bo')])).toMatchObject({ snapshots: [], contextPack: '' });
});

test.each([
  ['acts_chapters_scenes', ['Water', 'One', 'The Weir']],
  ['chapters_scenes', ['Water', 'The Weir']],
  ['scenes_only', ['The Weir']],
] as const)('a novel of %s offers only its own levels as attachments', (mode, titles) => {
  // The references run from chapter to novel, and the expected titles keep that order, with the
  // levels that the mode lacks left out.
  const parts = [attach('chapter', 'chapter'), attach('act', 'act'), attach('novel', 'novel')];
  const { snapshots } = render(parts, mode);
  expect(snapshots.map(({ title }) => title)).toEqual(titles);
  for (const { rendered } of snapshots) {
    expect(rendered.match(/<scene /g)).toHaveLength(2);
    expect(rendered.includes('<act ')).toBe(mode === 'acts_chapters_scenes');
  }
});

test('a lore detail for NSFW prompts is left out of all other prompts', () => {
  const { db } = handles;
  db.insert(loreFieldsTable)
    .values({ id: 'scar', name: 'Scar', type: 'line', aiContext: 'nsfw', novelId: 'novel' })
    .run();
  db.insert(loreEntriesToLoreFields)
    .values({ loreEntryId: 'ann', loreFieldId: 'scar', content: { textarea: { contents: 'left' } } })
    .run();
  // Passing undefined as the mode keeps the stored structure, so the two calls differ only in the
  // NSFW flag.
  const detailsFor = (isNsfw: boolean) => render([attach('loreEntry', 'ann')], undefined, isNsfw).contextPack;
  expect(detailsFor(true)).toContain('<character name="Ann" scar="left">');
  expect(detailsFor(false)).toContain('<character name="Ann">');
});
