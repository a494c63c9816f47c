/*
 * Checks the XML helpers through the folder's index, mostly by comparing whole output texts, so
 * that spacing, attribute order and escaping are covered too. Small cases for escaping, tag names
 * and well-formedness come first, then template values and scene titles. The outline and lore
 * groups each share one set of sample data, whose entries are chosen to trigger particular
 * filters. Changing a sample therefore affects several expectations at once.
 */
import { describe, expect, test } from 'vitest';
import { TemplateObject, type TemplateValue } from '#shared/prompts/language/values';
import type { StructureMode } from '#shared/records/novels';
import {
  asXml,
  buildSceneAttributes,
  escapeXml,
  formatLoreAsXml,
  groupOutlineRows,
  isWellFormedXml,
  type LoreDetail,
  type LoreForPrompt,
  type OutlineRow,
  parseElementAttributes,
  renderOutline,
  unescapeXml,
  wrapXmlElement,
  xmlTagNameFromKey,
} from './index';

test('an attribute’s value survives escaping and parsing', () => {
  // Contains all five escaped characters and also text that already looks escaped, which must come
  // back unchanged.
  const text = `"Salt" & 'silt' <b> &amp; &quot;`;
  // Covers what the parser tolerates: leading spaces, a tag in another case, spaces around the
  // equals sign and single quotes.
  const element = `  <Scene title="${escapeXml(text)}" pointOfView = 'Ann'>…</Scene>`;
  expect(parseElementAttributes(element, 'scene')).toEqual(
    new Map([
      ['title', text],
      ['pointofview', 'Ann'],
    ]),
  );
  // Unescaping is a single pass. Replacing `&amp;` first and `&lt;` afterwards would wrongly end
  // in `<`.
  expect(unescapeXml('&amp;lt;')).toBe('&lt;');
  // A tag name must match as a whole word, not as the beginning of a longer one.
  expect(parseElementAttributes('<scenery title="x">', 'scene')).toBeUndefined();
});

test('several lines are indented in their element, blank ones are not', () => {
  expect(wrapXmlElement('note', 'one')).toBe('<note>one</note>');
  // The middle line holds one space and keeps exactly that, without the two of the indentation.
  expect(wrapXmlElement('note', 'one\n \ntwo')).toBe('<note>\n  one\n \n  two\n</note>');
});

// "2nd place" would give a name that starts with a digit, so `item` is put before it. Keys with no
// usable characters, and null, give `item` alone.
test.each([
  ['eye color', 'eyeColor'],
  ['2nd place', 'item2ndPlace'],
  ['?!', 'item'],
  [null, 'item'],
])('the key %j becomes the tag <%s>', (key, tag) => {
  expect(xmlTagNameFromKey(key, 'item')).toBe(tag);
});

// The valid cases hide `>` and `<` in quotes, a comment and a CDATA section, where they must not
// count as tags. Text may follow the last element, but not precede the first.
test.each([
  ['<a/><b x="1 > 0">text</b> and more', true],
  ['<?xml version="1.0"?><!DOCTYPE a "x>"><a><!-- <b> --><![CDATA[<c>]]></a>', true],
  ['text <a></a>', false],
  ['<a><b></a></b>', false],
  ['<a>', false],
  ['</a>', false],
  ['<a', false],
  ['< >', false],
  ['<!-- open', false],
])('%s is well formed: %s', (text, expected) => {
  expect(isWellFormedXml(text)).toBe(expected);
});

describe('a value of a template as XML', () => {
  const endless: Record<string, TemplateValue> = { name: 'Ann' };
  // Makes the record a member of itself, which would recurse forever if `valueToXml` did not track
  // the parents.
  endless.self = endless;
  // Has both members and a text. Only the text may appear in the output, so a leaked member would
  // fail the comparison.
  const scene = new TemplateObject({
    members: { secret: () => 'a private column' },
    text: async () => '<scene title="Arrival"/>',
  });

  // A text that is already well formed is returned untouched, including its leading space, while
  // `<a` is wrapped in `data` without escaping. Null members leave no element behind.
  test.each<[string, TemplateValue, string]>([
    [
      'members and items',
      { name: 'Ann', tags: ['a', 'b'], age: null },
      '<data>\n  <name>Ann</name>\n  <tags>\n    <item>a</item>\n    <item>b</item>\n  </tags>\n</data>',
    ],
    ['nothing in it', { a: null, b: undefined }, '<data/>'],
    ['a record in itself', endless, '<data>\n  <name>Ann</name>\n  <self/>\n</data>'],
    ['an element', ' <a/>', ' <a/>'],
    ['a text that only looks like one', '<a', '<data><a</data>'],
    ['a part of the story', scene, '<scene title="Arrival"/>'],
    ['nothing', null, ''],
  ])('%s', async (_, value, expected) => {
    expect(await asXml(value)).toBe(expected);
  });
});

test('a scene’s title comes from its place, its number and subtitle, or its subtitle', () => {
  // Relies on the title being the first attribute.
  const titleOf = (scene: Parameters<typeof buildSceneAttributes>[0]) => buildSceneAttributes(scene).attrs[0];
  const arrival = { source: 'scene-title', sceneNumber: 4, subtitle: ' Arrival ' } as const;
  expect(titleOf({ ...arrival, mode: 'scene-number-with-subtitle' })).toBe('title="Scene 4: Arrival"');
  expect(titleOf(arrival)).toBe('title="Arrival"');
  // A subtitle of spaces counts as none, so the title falls back to the number.
  expect(titleOf({ ...arrival, subtitle: ' ' })).toBe('title="Scene 4"');
  expect(
    buildSceneAttributes({
      source: 'chapter-structural',
      chapterPosition: 2,
      chapterTitle: 'The "Storm"',
      scenePosition: 3,
      sceneSubtitle: 'Arrival',
      pointOfView: 'Anna',
      includeSubtitleAttr: true,
    }).attrs.join(' '),
  ).toBe(
    'title="Chapter 2: The &quot;Storm&quot; - Scene 3: Arrival" number="3" subtitle="Arrival" pointOfView="Anna"',
  );
});

describe('the outline', () => {
  // Scene positions are multiples of ten, so a number taken directly from the position would show
  // up as 10 instead of 1. Act 2 has a blank title, chapter 2 hides its number, and only first
  // scenes have a point of view of their own.
  const place = (act: number, chapter: number, scene: number): OutlineRow => ({
    actId: `a${act}`,
    actPosition: act,
    actTitle: act === 1 ? 'Salt' : ' ',
    chapterId: `c${chapter}`,
    chapterPosition: chapter,
    chapterNumerate: chapter !== 2,
    sceneId: `s${chapter}${scene}`,
    scenePosition: scene * 10,
    sceneSummary: `Told ${chapter}.${scene}`,
    scenePov: scene === 1 ? { type: 'first_person', characterId: 'ann' } : null,
  });
  // The first summary has two lines and the second is blank. The last row is the only scene of act
  // 2, so excluding it must remove its chapter and act as well.
  const rows = [
    { ...place(1, 1, 1), sceneSummary: 'She comes.\nIt rains.' },
    { ...place(1, 1, 2), sceneSubtitle: 'Later', sceneSummary: ' ' },
    place(1, 2, 1),
    { ...place(2, 3, 1), includeInContext: false },
  ];
  const outline = (structureMode: StructureMode) =>
    renderOutline(groupOutlineRows(rows), {
      rootTagName: 'novel',
      structureMode,
      includeInContext: true,
      includeScenePointOfViewAttr: true,
      loreEntries: [{ id: 'ann', name: 'Ann' }],
      defaultPov: { type: 'third_person_limited' },
    });

  // Chapter 2 loses its `number` attribute, yet its scene is still titled "Chapter 2 - Scene 1".
  // The second line of the summary stays at the left margin.
  test('shows the levels of the novel’s structure, and leaves out empty chapters and hidden numbers', () => {
    expect(outline('acts_chapters_scenes')).toBe(`<novel>
  <act number="1" title="Salt">
    <chapter number="1">
      <scene title="Chapter 1 - Scene 1" number="1" pointOfView="Ann">She comes.
It rains.</scene>
      <scene title="Chapter 1 - Scene 2: Later" number="2" pointOfView="third person limited"/>
    </chapter>
    <chapter>
      <scene title="Chapter 2 - Scene 1" number="1" pointOfView="Ann">Told 2.1</scene>
    </chapter>
  </act>
</novel>`);
    expect(outline('chapters_scenes')).toContain('\n  <chapter number="1">\n    <scene');
    // Numbers continue across chapters here: the scene of chapter 2 becomes 3 instead of 1, and no
    // title names a chapter.
    expect(outline('scenes_only')).toBe(`<novel>
  <scene title="Scene 1" number="1" pointOfView="Ann">She comes.
It rains.</scene>
  <scene title="Scene 2: Later" number="2" pointOfView="third person limited"/>
  <scene title="Scene 3" number="3" pointOfView="Ann">Told 2.1</scene>
</novel>`);
  });

  test('of no scenes is an empty text', () => {
    // The set is empty rather than missing, so every scene is filtered out.
    expect(renderOutline(groupOutlineRows(rows), { includedSceneIds: new Set() })).toBe('');
  });
});

describe('lore', () => {
  // Not in alphabetical order, because the output must be sorted by name. `plan` has a value in
  // the sample entry but may never reach the prompt.
  const details: LoreDetail[] = [
    { id: 'home', name: 'home town', type: 'line' },
    { id: 'eyes', name: 'Eye color', type: 'dropdown', selectOptions: [{ id: 'o1', label: 'Grey' }] },
    { id: 'past', name: 'Past', type: 'text' },
    { id: 'kin', name: 'Kin', type: 'lore_reference' },
    { id: 'plan', name: 'Plan', type: 'line', aiContext: 'never' },
  ];
  // A block hidden from models inside an otherwise visible description.
  const secret = { type: 'collapsible', attrs: { hideFromAi: true }, content: [paragraph('The murderer')] };
  // Mixes both ways of holding details: ready `fields`, and stored rows whose content is an object
  // or a JSON text. All must end up in the same element.
  const ann: LoreForPrompt = {
    id: 'ann',
    name: 'Ann',
    type: 'character',
    aliases: ['Annie', 'A.'],
    description: JSON.stringify({ type: 'doc', content: [paragraph('A pilot'), secret] }),
    fields: { home: { textarea: { contents: 'Odesa' } }, plan: { textarea: { contents: 'The murder' } } },
    loreEntriesToLoreFields: [
      { loreFieldId: 'eyes', content: { select: { values: ['o1'] } } },
      { loreFieldId: 'past', content: '{"textarea":{"contents":"One.\\nTwo."}}' },
      { loreFieldId: 'kin', content: { reference: { entryIds: ['bo', 'cy'] } } },
    ],
  };
  // The empty type makes the element's tag `entry`.
  const bo: LoreForPrompt = { id: 'bo', name: 'Bo', type: '' };
  // Hidden itself, but referred to by Ann. The reference keeps the id and omits the name, as names
  // are collected from visible entries only.
  const cy: LoreForPrompt = { id: 'cy', name: 'Cy', type: 'character', aiVisibility: 'hidden' };

  test('has short details as attributes and long ones as elements, without hidden ones', () => {
    // Ann is passed twice and must appear once. Attributes follow the sorted details, so
    // `eyeColor` precedes `homeTown`, and `kin` precedes `past`.
    expect(formatLoreAsXml([ann, bo, ann, cy], details)).toBe(`<lore>
  <character name="Ann" aliases="Annie A." eyeColor="Grey" homeTown="Odesa">
    <description>A pilot</description>
    <kin>
      <ref id="bo" name="Bo"/>
      <ref id="cy"/>
    </kin>
    <past>
      One.
      Two.
    </past>
  </character>
  <entry name="Bo"/>
</lore>`);
  });

  test('is empty when all entries are hidden or archived', () => {
    // One entry is kept out by its visibility, the other by its state. No empty `lore` element may
    // remain.
    expect(formatLoreAsXml([cy, { ...bo, state: 'archived' }], details)).toBe('');
  });
});

function paragraph(text: string) {
  return { type: 'paragraph', content: [{ type: 'text', text }] };
}
