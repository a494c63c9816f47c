/*
 * Checks how floaters are filled from lore entries, stored, labelled and laid out, and how
 * settling keeps them apart. The helpers `floater` and `entry` supply defaults, so a test names
 * just the fields it is about. Overlaps are measured on the hit rectangles from `layoutFloater`,
 * because an open floater covers more than a bubble at its x and y. The language of `texts` is
 * shared state, so the test that changes it also puts it back.
 */
import { expect, test } from 'vitest';
import type { LoreEntry } from '#shared/records/lore';
import { texts } from '../i18n';
import { entryInitials } from '../lore/entry-initials';
import { layoutFloater, settleFloaters } from './arrangement';
import { findFreeFloaterSpot } from './bubbles';
import {
  canChatWithCharacter,
  hydrateFloater,
  loreEntryTypeLabel,
  normalizeInitials,
  type OverlayFloater,
  serializeFloaterSettings,
} from './floaters';

/**
 * The source id follows the id, so two floaters built with the same id stand for the same entry
 * when they are stored.
 */
const floater = (id: string, more: Partial<OverlayFloater> = {}): OverlayFloater => ({
  id,
  sourceId: id,
  initials: 'A',
  label: `Entry ${id}`,
  x: 300,
  y: 300,
  mode: 'compact',
  view: 'preview',
  allowChatCreate: false,
  ...more,
});
const entry = (more: Partial<LoreEntry> = {}) =>
  ({
    id: 'mara',
    name: 'Mara',
    type: 'character',
    aiVisibility: 'always',
    state: 'active',
    ...more,
  }) as LoreEntry;
const area = { bounds: { maxX: 950, maxY: 600 }, font: '' };

// A blank name takes its initials from the fallback, "UE". A name of punctuation alone is not
// blank, and gives "UN" instead.
test.each([
  ['north gate', 'NG'],
  ['Gate', 'GA'],
  ['x-9 unit', 'X9'],
  ['3rd watch', '3W'],
  [' ', 'UE'],
  ['Мара', 'МА'],
  ['Їжак Євген', 'ЇЄ'],
  ["Мар'яна Клен", 'МК'],
  ['…', 'UN'],
])('%j is shown as %s', (name, initials) => expect(entryInitials(name, 'Unnamed Entry')).toBe(initials));

test('a floater is filled from its entry and stored once for each entry', () => {
  // Upper case gives "AB-C D", dropping all but letters and digits gives "ABCD", and the first
  // three characters remain.
  expect(normalizeInitials('ab-c d')).toBe('ABC');
  expect(hydrateFloater(entry({ name: '  ' }), floater('a'))).toMatchObject({
    initials: 'UE',
    label: 'Unnamed Entry',
  });
  expect(hydrateFloater(entry({ name: 'Стара Ґуральня' }), floater('a'))).toMatchObject({ initials: 'СҐ' });
  // The second "a" replaces the setting of the first but keeps its place in the map, so "a" comes
  // first with x 5. The floater without a source id is skipped.
  const stored = serializeFloaterSettings([
    floater('a'),
    floater('b'),
    floater('a', { x: 5 }),
    floater('c', { sourceId: undefined }),
  ]);
  expect(stored!.loreFloaters.map(({ sourceId, x }) => [sourceId, x])).toEqual([
    ['a', 5],
    ['b', 300],
  ]);
  expect(serializeFloaterSettings([floater('c', { sourceId: undefined })])).toBeNull();
});

test('the type and the placeholder name of an entry are translated', async () => {
  const typeLabels = () => [
    ...['character', 'magic_system', null].map(loreEntryTypeLabel),
    hydrateFloater(entry({ name: ' ' }), floater('a')).label,
  ];
  // "magic_system" stays "Magic System" in both languages, as its label is built from the type
  // itself when there is no translation.
  expect(typeLabels()).toEqual(['Character', 'Magic System', 'Lore Entry', 'Unnamed Entry']);
  await texts.changeLocale('uk');
  try {
    expect(typeLabels()).toEqual(['Персонаж', 'Magic System', 'Запис лору', 'Запис без назви']);
  } finally {
    await texts.changeLocale('en');
  }
});

test('there is no chat with a character that is hidden from the AI, archived or not loaded yet', () => {
  const chats = (read?: LoreEntry) => canChatWithCharacter(floater('a', { entry: read }));
  expect(
    [
      entry(),
      entry({ aiVisibility: 'hidden' }),
      entry({ state: 'archived' }),
      entry({ type: 'location' }),
      undefined,
    ].map(chats),
  ).toEqual([true, false, false, false, false]);
});

/** The pairs of floaters that overlap. */
function overlapsOf(floaters: OverlayFloater[], inArea = area) {
  // Each pair is compared once, because a rectangle is checked only against those after it. The
  // comparisons are strict, so rectangles that merely touch do not count. The result holds the
  // second rectangle of each overlapping pair.
  const rects = floaters.map((one) => layoutFloater(one, inArea).hitTargetRect);
  return rects.flatMap((one, i) =>
    rects
      .slice(i + 1)
      .filter(
        (other) =>
          one.left < other.left + other.width &&
          other.left < one.left + one.width &&
          one.top < other.top + other.height &&
          other.top < one.top + one.height,
      ),
  );
}

test('open floaters at one position are moved apart, and a locked one stays', () => {
  const floaters = Array.from({ length: 8 }, (_, index) => floater(String(index)));
  const settled = settleFloaters(floaters, area, { lockedIds: ['0'] });
  expect(settled[0]).toMatchObject({ x: 300, y: 300, mode: 'compact' });
  expect(overlapsOf(settled)).toEqual([]);
  for (const { x, y } of settled) expect([x >= 0, x <= 950, y >= 0, y <= 600]).not.toContain(false);
  // A gap along one axis is enough: bars in different rows may share the same x.
  const [one, other] = settleFloaters([floater('a'), floater('b', { x: 320 })], area);
  expect(Math.abs(one!.x - other!.x) >= 150 || Math.abs(one!.y - other!.y) >= 50).toBe(true);
});

// The upper floater is already at y 0, so the bounds cancel any push upwards. It has to give way
// sideways, since the locked one cannot.
test('a floater at the edge of the window is pushed along the edge', () => {
  const [upper, held] = settleFloaters(
    [floater('a', { x: 880, y: 0 }), floater('b', { x: 940, y: 44 })],
    area,
    { lockedIds: ['b'] },
  );
  expect(held).toMatchObject({ x: 940, y: 44 });
  expect(overlapsOf([upper!, held!])).toEqual([]);
});

test('even many floaters do not overlap', () => {
  const crowded = { ...area, bounds: { maxX: 850, maxY: 450 } };
  let floaters: OverlayFloater[] = [];
  // Each new bubble is placed around the settled ones before it, so the crowd grows as it would in
  // use.
  for (let index = 0; index < 14; index += 1) {
    const position = findFreeFloaterSpot(floaters, crowded.bounds);
    floaters = settleFloaters(
      [...floaters, floater(String(index), { ...position, mode: 'minimal' })],
      crowded,
    );
  }
  // Opens the floaters one after another, each time starting from the previous result, so that
  // shifts left by earlier steps are tested too. The opened one is locked, and the others must
  // make room for it.
  for (const { id } of floaters) {
    const opened = floaters.map((one) => (one.id === id ? { ...one, mode: 'compact' as const } : one));
    floaters = settleFloaters(opened, crowded, { lockedIds: [id] });
    expect(overlapsOf(floaters, crowded)).toEqual([]);
  }
});

test('a card without an entry is shown as a bubble', () => {
  expect(layoutFloater(floater('a', { mode: 'extended' }), area).mode).toBe('minimal');
  expect(layoutFloater(floater('a', { mode: 'extended', entry: entry() }), area).mode).toBe('extended');
});
