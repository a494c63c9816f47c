/*
 * Builds a small novel in a test database and checks the exact text that prompt templates render
 * from it. Control goes from an object of template and expected text through a helper that fetches
 * the context of one request, builds the scope and renders the templates against it. The tests
 * share the fixture rows, so changing a title, a link or a word there alters expected strings in
 * several tests. The database is created anew before each test, because a test may change the
 * novel's structure mode. One test leaves templates aside and asks the lore view directly.
 */
import { beforeEach, expect, test } from 'vitest';
import { Template } from '#shared/prompts/language/index';
import type { StructureMode } from '#shared/records/novels';
import type { PromptInput } from '#shared/records/prompts';
import { createTestDatabase } from '../../../../test/support/database';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  loreEntriesTable,
  loreMatchesTable,
  novelsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../../storage/schema';
import { ContextDataLoader } from '../context';
import { buildScope } from '../scope';
import { LoreView } from './lore-view';
import { Story } from './story';

/**
 * Makes one paragraph node per line and returns them as an array, so the result can be a node's
 * whole content or be spread among other nodes. In the expected prose the paragraphs are joined by
 * a blank line, as in "It rains.\n\nShe comes."
 */
const text = (...lines: string[]) =>
  lines.map((line) => ({ type: 'paragraph', content: [{ type: 'text', text: line }] }));
/**
 * Must not reach any rendered prose, yet its three words count in the outline statistics. Scene s3
 * consists of nothing else, so it renders as a self-closed element with a word count of 3.
 */
const hidden = { type: 'collapsible', attrs: { hideFromAi: true }, content: text('He drowned him.') };
/**
 * The id has to equal the beatNodeId that `read` puts into the request. Through it `{message}`
 * becomes "Bob comes in.", while the same words must stay out of the scene's own text.
 */
const beat = { type: 'beat', attrs: { id: 'beat' }, content: text('Bob comes in.') };
/**
 * A collapsible without hideFromAi, so its paragraphs belong to the prose. The beat sits inside it
 * on purpose of position: "She waits." is before the beat and is the expected `{textBefore}`,
 * while "Later." comes after it and shows up only in the scene's text.
 */
const section = { type: 'collapsible', attrs: {}, content: [...text('She waits.'), beat, ...text('Later.')] };

let db: ReturnType<typeof createTestDatabase>['db'];

/** Two acts. The second act and the second chapter have neither a name nor a number. */
beforeEach(() => {
  // The parentheses are needed because a statement that starts with a brace would be parsed as a
  // block and not as a destructuring assignment.
  ({ db } = createTestDatabase());
  const [novelId, chapterId] = ['novel', 'water'];
  const pov = { type: 'third_person_limited', characterId: 'ann' } as const;
  // No structure mode is given, so the column's default applies; tests that pass no mode expect
  // acts to be shown. The point of view set here is Ann's and holds for scenes without their own.
  db.insert(novelsTable).values({ id: novelId, title: 'The Weir', tense: 'past', language: 'en', pov }).run();
  // Each entry stands for another way into the context or out of it. Ann comes in as the point of
  // view, the Mill by a link and a tag, Style because it is set to "always". Bob is "manual", so
  // naming him in the beat does not bring him into the context of s2. The archived Dam and the
  // hidden Murder must not appear even in `{lore.all}`.
  db.insert(loreEntriesTable)
    .values([
      { id: 'ann', novelId, type: 'character', name: 'Ann' },
      { id: 'bob', novelId, type: 'character', name: 'Bob', aliases: ['Öl-Bob'], aiVisibility: 'manual' },
      { id: 'mill', novelId, type: 'location', name: 'The Mill', tags: ['wet'] },
      { id: 'gone', novelId, type: 'location', name: 'The Dam', state: 'archived' },
      { id: 'rule', novelId, type: 'other', name: 'Style', aiVisibility: 'always' },
      { id: 'secret', novelId, type: 'other', name: 'Murder', aiVisibility: 'hidden' },
    ])
    .run();
  // The second act renders as a bare `<act/>` with an empty name and number, but its title still
  // falls back to "Act 2".
  db.insert(actsTable)
    .values([
      { id: 'one', novelId, title: 'One', position: 1 },
      { id: 'two', novelId, title: '', position: 2, numerate: false },
    ])
    .run();
  // Positions start again in each act. Fire is the third chapter of the novel, yet its scenes are
  // titled "Chapter 1: Fire". The chapter without a title or number still yields "Chapter 2" as
  // its title.
  db.insert(chaptersTable)
    .values([
      { id: 'water', actId: 'one', title: 'Water & Ice', position: 1 },
      { id: 'bare', actId: 'one', title: '', position: 2, numerate: false },
      { id: 'fire', actId: 'two', title: 'Fire', position: 1 },
    ])
    .run();
  // The cast to never lets the plain literal pass for the column's document type, since never is
  // assignable to every type.
  const doc = (content: object[]) => ({ type: 'doc', content }) as never;
  // Takes precedence over the novel's point of view in s3. That is why `scene.nextSamePOV` goes
  // from s2 straight to s4, and `previousSamePOV` leads from there back to s2.
  const first = { type: 'first_person', characterId: 'bob' };
  // The gaps are deliberate cases: s3 and s4 have no summary, so outlines show them as empty
  // elements, and s5 has no content. Because s5 is excluded from the context, it is missing from
  // `{storyToCome}`, though the full text and the outline of its act still list it.
  db.insert(scenesTable)
    .values([
      {
        id: 's1',
        chapterId,
        position: 1,
        subtitle: 'Rain',
        summary: 'Ann comes.',
        content: doc(text('It rains.', 'She comes.')),
      },
      { id: 's2', chapterId, position: 2, summary: 'She waits.\nHe comes.', content: doc([hidden, section]) },
      { id: 's3', chapterId: 'bare', position: 1, pov: first, content: doc([hidden]) },
      { id: 's4', chapterId: 'fire', position: 1, subtitle: 'End', content: doc(text('It burns.')) },
      { id: 's5', chapterId: 'fire', position: 2, summary: 'Out.', includeInContext: false },
    ])
    .run();
  // The ampersand checks escaping: the label renders as R&amp;D, while a search for " r&d " must
  // still find it despite its case and outer spaces.
  db.insert(labelsTable)
    .values([
      { id: 'l', label: 'R&D' },
      { id: 'm', label: 'Night' },
    ])
    .run();
  db.insert(scenesLabelsTable)
    .values([
      { sceneId: 's2', labelId: 'l' },
      { sceneId: 's2', labelId: 'm' },
      { sceneId: 's3', labelId: 'l' },
    ])
    .run();
  // The link from s2 to the hidden entry shows that linking does not override hiding:
  // `{scene.references}` gives the Mill alone, and a search for references to "Murder" finds no
  // scene.
  db.insert(scenesToLoreEntries)
    .values([
      { sceneId: 's2', loreEntryId: 'mill' },
      { sceneId: 's2', loreEntryId: 'secret' },
      { sceneId: 's3', loreEntryId: 'bob' },
    ])
    .run();
  const match = { sourceId: 's1', sceneId: 's1', startIndex: 0, endIndex: 3, matchedText: 'Ann' };
  // Mentions are kept apart from links. Scene s1 has these two matches but no linked entry, so
  // `{lore.all(scene.previous)}` is empty, whereas `scene.hasMention("ANN")` finds the scene.
  db.insert(loreMatchesTable)
    .values([
      { ...match, loreEntryId: 'ann' },
      { ...match, loreEntryId: 'bob' },
    ])
    .run();
});

/**
 * Without any of these fields a template is rendered in s2, in the mode stored in the database and
 * with no inputs.
 */
interface Place {
  sceneId?: string;
  mode?: StructureMode;
  inputs?: PromptInput[];
  /**
   * Keyed by the id of the input, here "i", and not by the key or name that templates use for it.
   */
  values?: Record<string, unknown>;
}

/** The rendered templates, with the prompt in one scene. */
async function read(templates: string[], { sceneId = 's2', mode, inputs = [], values = {} }: Place = {}) {
  // Has to happen before the context is fetched and the scope is built, because a Story reads its
  // novel row once, in its constructor. The update has no condition, as the fixture holds a single
  // novel, and it stays in force for later calls in the same test.
  if (mode) db.update(novelsTable).set({ structureMode: mode }).run();
  const request = { sceneId, beatNodeId: 'beat', promptId: '', inputValues: {} };
  const scope = buildScope(db, new ContextDataLoader(db).fetchContext(request), inputs, values, {});
  // With these settings an expression that cannot be resolved stays in the output as it was
  // written, and a path that runs past the first or last scene gives an empty text. Several
  // expected values depend on both.
  const options = { strict: false, nullSafeMemberAccess: true };
  // The templates are rendered concurrently against one shared scope, so none of them may rely on
  // another having run first.
  const texts = templates.map((template) => new Template(template).renderAsync(scope, options));
  // Promise.all keeps the order of its input, so the index pairs each text with its template
  // whichever finishes first.
  return Object.fromEntries((await Promise.all(texts)).map((text, index) => [templates[index]!, text]));
}

/** Expects each template to render to its value. */
async function expectTexts(expected: Record<string, string>, place?: Place) {
  // The whole object is compared at once, so one failure shows all templates that differ. Strings
  // must match to the last space and line break.
  expect(await read(Object.keys(expected), place)).toEqual(expected);
}

/**
 * The plain form, for titles outside of XML. Inside attributes the same title must be written with
 * &amp;.
 */
const water = 'Chapter 1: Water & Ice';

// Arguments may be parts, text or nothing. A chapter title of "3" becomes "Chapter 3", but "03"
// stays as it is, and "Chapter 12" gives the number 12. An unknown member such as `chapter.foo`
// counts as no argument, so `act.title` falls back to the current act, "One". The order of
// attributes differs between `{chapter}` and `{scene.chapter}`, and both orders are fixed here.
test('acts, chapters and scenes give their own titles, those of their neighbours and those of other parts', async () => {
  await expectTexts({
    '{act} {act.title} {act.name} {act.number}': '<act number="1" title="One"/> One One 1',
    '{act.next} {act.next.title}|{act.next.name}{act.next.number}|{act.previous}': '<act/> Act 2||',
    '{act.next.previous.title} {scene.act}': 'One <act number="1" title="One"/>',
    '{chapter} {scene.chapter}':
      '<chapter title="Water &amp; Ice" number="1"/> <chapter number="1" title="Water &amp; Ice"/>',
    '{chapter.next} {chapter.next.title} {chapter.next.act.name}': '<chapter/> Chapter 2 One',
    '{chapter.title(scene.next.next)} {act.title(scene.next.next)} {act.number(chapter)}': 'Fire Act 2 1',
    '{chapter.title("3")} {chapter.title("03")} {chapter.number("Chapter 12")}': 'Chapter 3 03 12',
    '{act.title("2")} {act.number("Act 2")}|{act.number("2")} {act.title(chapter.foo)}': '2 |2 One',
    '{scene.title}|{scene.fullTitle}|{scene.number}|{scene.subtitle}': `${water} - Scene 2|${water} - Scene 2|2|`,
    '{scene.previous.fullTitle}|{scene.subtitle(scene.previous)}|{scene.number("s4")}': `${water} - Scene 1: Rain|Rain|1`,
    '{scene.fullTitle(scene.previous.fullText)}': `${water} - Scene 1: Rain`,
    '{scene.previous.previous}{scene.previous.previous.title}{scene.next.next.next.next.next.title}': '',
    '{scene.previousSamePOV.id} {scene.nextSamePOV.id} {scene.nextSamePOV.previousSamePOV.id}': 's1 s4 s2',
    '{scene.labels}': '<label name="R&amp;D"/>, <label name="Night"/>',
    '{scene.labels(scene.next)} {scene.labels(" x ")}': '<label name="R&amp;D"/> x',
    '{pov} {pov.character} {pov.character(scene.next)} {pov.type}':
      '<pointOfView type="third_person_limited" character="Ann"/> Ann Bob third person limited',
    '{#if pov.isThirdPerson}3{#endif}{#if pov.isLimited}l{#endif}{#if pov.isOmniscient}o{#endif}': '3l',
    '{message}|{textBefore}|{isStartOfText}': 'Bob comes in.|She waits.|false',
  });
});

// The word functions put the scene's title in a heading line and count only the words below it.
// For `lastWords(scene.plainText, 2)` the 18 characters fit into the first slice of 2 × 16, the
// words are "She", "waits." and "Later.", and the last two keep their paragraph break. A count
// given as the text "1" is converted, and 0 gives an empty text.
test('a scene is its prose: neither beats nor hidden sections are in any of its texts', async () => {
  const scene2 = `<scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2" pointOfView="Ann">`;
  await expectTexts({
    '{scene}': `${scene2}She waits.\n\nLater.</scene>`,
    '{scene.plainText}': 'She waits.\n\nLater.',
    '{scene.summary}': `${scene2}She waits.\nHe comes.</scene>`,
    '{scene.next}{#if scene.next.plainText}text{#endif}':
      '<scene title="Chapter 2 - Scene 1" number="1" pointOfView="Bob"/>',
    '{firstWords(scene, 2)} {lastWords(scene.previous, "1")}': `# ${water} - Scene 2\nShe waits. # ${water} - Scene 1: Rain\ncomes.`,
    '{lastWords(scene.plainText, 2)}': 'waits.\n\nLater.',
    '{firstWords("one two  three", 2)} {lastWords("one two three", 2)} {lastWords("one", 0)}':
      'one two two three ',
    // Scenes found by a search show a point of view only where it differs from the novel's.
    '{scene.hasLabel(" r&d ")}': `<scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2">She waits.\n\nLater.</scene>
<scene title="Chapter 2 - Scene 1" number="1" pointOfView="first person"/>`,
    '{scene.hasSubtitle("END")}':
      '<scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End">It burns.</scene>',
    '{scene.hasLabel("")}{scene.hasLabel("x")}{scene.hasMention("x")}{scene.hasMention(" ")}': '',
    '{firstWords(scene.hasMention("ANN"), 2)}': `# ${water} - Scene 1: Rain\nIt rains.`,
    '{scene.hasReference("öl-bob")}':
      '<scene title="Chapter 2 - Scene 1" number="1" pointOfView="first person"/>',
    '{scene.hasReference("The Dam")}{scene.hasReference("Murder")}': '',
  });
  const everything =
    '{novel.fullText}{act.fullText}{chapter.fullText}{scene}{textBefore}{lore.all}{novel.outline}';
  // The pattern has "Bob comes" and not "Bob", because Bob's lore entry and his name as a point of
  // view are rightly in the text.
  expect(Object.values(await read([everything]))[0]).not.toMatch(/drowned|Murder|Dam|Bob comes/);
});

test('the context has the lore that is linked, always included, mentioned or the point of view, but never hidden lore', async () => {
  const [ann, bob] = ['<character name="Ann"/>', '<character name="Bob" aliases="Öl-Bob"/>'];
  const [mill, style] = ['<location name="The Mill"/>', '<other name="Style"/>'];
  await expectTexts({
    '{lore.context}': [mill, style, ann].join('\n'),
    '{lore.all}': [ann, bob, mill, style].join('\n'),
    '{lore.all(chapter)} {lore.all(scene.next)} {lore.all(act)}': `${mill} ${bob} ${mill}\n${bob}`,
    '{lore.all("")}{lore.all(scene.previous)}': '',
    '{scene.references} {scene.references(scene.next)}': `${mill} ${bob}`,
    '{without(lore.context, scene.references)}': [style, ann].join('\n'),
    '{without(lore.context, lore.all("ann"))}': [mill, style].join('\n'),
    '{formatLoreAsXml(scene.references)} {asXml(scene.references)}': `<lore>\n  ${mill}\n</lore> ${mill}`,
  });
  // Ann is gone here because s3 has its own point of view. Bob qualifies twice, by the link and as
  // the narrator, but must be listed once.
  await expectTexts({ '{lore.context}': [bob, style].join('\n') }, { sceneId: 's3' });
});

test('a request mentions an entry also if its name is written with a no-break space', () => {
  const story = new Story(db, 'novel');
  const scene = story.scenes.find(({ id }) => id === 's3')!;
  // Scene s3 is linked to Bob and told by him, so the Mill can come in only through the message.
  // There its name differs from the entry's in both the space and the case.
  const relevant = new LoreView(db, story).relevantTo(scene, 'Burn the\u00a0mill.');
  expect(relevant?.entries.map(({ id }) => id)).toContain('mill');
});

const input = {
  id: 'i',
  promptId: 'p',
  position: 0,
  key: 'more',
  name: 'More',
  type: 'content_selection',
} as PromptInput;

test('an input renders the chosen items, and `without` removes those that are in the prompt already', async () => {
  // The hidden entry must vanish without a trace even when it is chosen by id. The last type is a
  // name that plain objects inherit from their prototype, so a bare lookup by type would find a
  // function; it has to render as an unknown item instead.
  const chosen = [
    { type: 'scene', id: 's2' },
    { type: 'scene', id: 's4' },
    { type: 'lore_tag', id: 'wet' },
    { type: 'lore_entry', id: 'ann' },
    { type: 'lore_entry', id: 'secret' },
    { type: 'constructor', id: 'x' },
  ];
  // The prompt's own scene stands alone, while s4 comes wrapped in its act and chapter. In the
  // expected result the lore precedes all this, although the scenes were chosen first.
  const scenes = `<scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2" pointOfView="Ann">She waits.

Later.</scene>

<novel>
  <act>
    <chapter title="Fire" number="1">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann">It burns.</scene>
    </chapter>
  </act>
</novel>

<selectionItem>
  <type>constructor</type>
  <id>x</id>
</selectionItem>`;
  const place = { inputs: [input], values: { i: chosen } };
  await expectTexts(
    {
      '{more}': `<location name="The Mill"/>, <character name="Ann"/>\n\n${scenes}`,
      '{without(input("More"), lore.context)}': `<location name="The Mill"/>\n\n${scenes}`,
    },
    place,
  );
  await expectTexts({ '{#if more}some{#else}none{#endif}': 'none' }, { ...place, values: { i: [] } });
});

test('functions take what the writer has chosen for an input as they take the parts and the lore themselves', async () => {
  // The prompt is placed in s1, which has neither labels nor linked lore. Whatever the functions
  // return must therefore come from the chosen items and not from the current scene.
  const choose = (...items: [type: string, id: string][]) => ({
    sceneId: 's1',
    inputs: [input],
    values: { i: items.map(([type, id]) => ({ type, id })) },
  });
  const [bob, mill] = ['<character name="Bob" aliases="Öl-Bob"/>', '<location name="The Mill"/>'];
  // With two scenes chosen, lists are gathered from both, and the label they share appears twice.
  // Functions that give a single value, such as the title and the number, take the first scene.
  await expectTexts(
    {
      '{lore.all(input("More"))}': `${mill}\n${bob}`,
      '{scene.references(more)}': `${mill}, ${bob}`,
      '{scene.labels(more)}': '<label name="R&amp;D"/>, <label name="Night"/>, <label name="R&amp;D"/>',
      '{scene.title(more)} {scene.number(more)}': `${water} - Scene 2 2`,
    },
    choose(['scene', 's2'], ['scene', 's3']),
  );
  await expectTexts(
    { '{scene.title(more)} {pov.character(more)} {act.title(more)}': 'Chapter 2 - Scene 1 Bob One' },
    choose(['scene', 's3']),
  );
  // The prompt is in the other act.
  await expectTexts(
    {
      '{chapter.title(more)} {act.title(more)}{lore.all(more)}': 'Fire Act 2',
      '{firstWords(chapter.fullText(more), 2)}': '# Chapter 1: Fire - Scene 1: End\nIt burns.',
    },
    choose(['chapter', 'fire']),
  );
  // The tag stands for the entries that bear it, here the Mill, so the search for references finds
  // s2, which is linked to it.
  await expectTexts(
    {
      '{lore.all(more)}': mill,
      '{formatLoreAsXml(more)}': `<lore>\n  ${mill}\n</lore>`,
      '{scene.hasReference(more)}':
        '<scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2">She waits.\n\nLater.</scene>',
    },
    choose(['lore_tag', 'wet']),
  );
});

test('a template cannot reach any object of the program', async () => {
  const owners =
    'novel act chapter scene pov lore scene.previous scene.title lore.context scene.references input asXml message'.split(
      ' ',
    );
  // Besides names that JavaScript objects and functions inherit, the list has ordinary property
  // names. They matter because TypeScript's private is not enforced at run time: Story, for
  // example, holds its database in a normal property called db.
  const inside =
    'constructor prototype __proto__ call apply bind toString story views part connection db definition entries read members'.split(
      ' ',
    );
  // Pairs 13 owners with 16 members, which makes 208 templates before the five global names are
  // added.
  const templates = owners.flatMap((owner) => inside.map((member) => `{${owner}.${member}}`));
  const texts = await read([
    ...templates,
    '{constructor}',
    '{__proto__}',
    '{process}',
    '{globalThis}',
    '{this}',
  ]);
  // Getting the template back unchanged proves that nothing was resolved; even an empty text would
  // fail.
  for (const [template, text] of Object.entries(texts)) expect(text).toBe(template);
});

test('an imported template cannot block the program with slow text searches', async () => {
  // Two long texts that almost match at every position.
  const long = `{local("a", "aaaaaaaaaaaaaaaa")}${'{local("a", local("a") + local("a"))}'.repeat(13)}`;
  // Doubling 16 letters 13 times gives 131,072. The searched part is that run, a "b" and the run
  // again, and the text is three runs without a "b". A naive search would compare a full run at
  // about 131,000 positions before failing at each; a linear one reads the text once. Nothing is
  // removed, so one word is left.
  const part = 'local("a") + "b" + local("a")';
  await expectTexts({
    [`${long}{wordCount(without(local("a") + local("a") + local("a"), ${part}))}`]: '1',
    [`${long}{wordCount(scene.fullTitle("<scene title='" + local("a") + "' subtitle='" + ${part} + "'/>"))}`]:
      '2',
  });
  // The second case needs the fallback table. After "aa" the third "a" does not fit the "b" of
  // "aab", so the match falls back to length 1 and grows to 2 again. The "b" then completes it at
  // the end, and the first two letters remain.
  await expectTexts({
    '{without("She sang and sat. She sang.", "She sang")}|{without("aaaab", "aab")}': 'and sat. .|aa',
  });
}, 10_000);

/**
 * The record type requires an entry for each structure mode. Indentation and odd spaces such as in
 * `<chapter >` are part of the expected texts, so they must not be reformatted. The word counts
 * add up from the scenes: 4 + 9 = 13 and 3 make 16 for the first act, and 2 more make 18. Without
 * chapters, `{storyToCome}` numbers scenes through the novel, from 3 on, while the statistics keep
 * each scene's number within its chapter.
 */
const modes: Record<StructureMode, Record<string, string>> = {
  acts_chapters_scenes: {
    '{chapter.summary}': `<chapter title="Water &amp; Ice" number="1">
  <scene title="Chapter 1: Water &amp; Ice - Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">Ann comes.</scene>
  <scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2" pointOfView="Ann">She waits.
  He comes.</scene>
</chapter>`,
    '{chapter.fullText}': `<chapter title="Water &amp; Ice" number="1">
  <scene title="Chapter 1: Water &amp; Ice - Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">It rains.

    She comes.</scene>
  <scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2" pointOfView="Ann">She waits.

    Later.</scene>
</chapter>`,
    '{act.summary(act.next)}': `<outline>
  <act>
    <chapter number="1" title="Fire">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann"/>
      <scene title="Chapter 1: Fire - Scene 2" number="2" pointOfView="Ann">Out.</scene>
    </chapter>
  </act>
</outline>`,
    '{act.fullText(act.next)}': `<novel>
  <act>
    <chapter number="1" title="Fire">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann">
        It burns.
      </scene>
      <scene title="Chapter 1: Fire - Scene 2" number="2" pointOfView="Ann"/>
    </chapter>
  </act>
</novel>`,
    '{storySoFar}': `<storySoFar>
  <act number="1" title="One">
    <chapter number="1" title="Water &amp; Ice">
      <scene title="Chapter 1: Water &amp; Ice - Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">Ann comes.</scene>
    </chapter>
  </act>
</storySoFar>`,
    '{storyToCome}': `<storyToCome>
  <act number="1" title="One">
    <chapter>
      <scene title="Chapter 2 - Scene 1" number="1" pointOfView="Bob"/>
    </chapter>
  </act>
  <act>
    <chapter number="1" title="Fire">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann"/>
    </chapter>
  </act>
</storyToCome>`,
    // Word counts include hidden text and instructions, as in the editor.
    '{novel.outlineStats}': `<novel title="The Weir" tense="past" pov="Ann" word_count="18">
  <act number="1" title="One" chapters_count="2" words_count="16">
    <chapter number="1" title="Water &amp; Ice" scene_count="2" word_count="13"/>
    <chapter scene_count="1" word_count="3"/>
  </act>
  <act chapters_count="1" words_count="2">
    <chapter number="1" title="Fire" scene_count="2" word_count="2"/>
  </act>
</novel>`,
    '{novel.fullText}': `<novel>
  <act number="1" title="One">
    <chapter number="1" title="Water &amp; Ice">
      <scene title="Chapter 1: Water &amp; Ice - Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">It rains.

She comes.</scene>
      <scene title="Chapter 1: Water &amp; Ice - Scene 2" number="2" pointOfView="Ann">She waits.

Later.</scene>
    </chapter>
    <chapter >
      <scene title="Chapter 2 - Scene 1" number="1" pointOfView="Bob"/>
    </chapter>
  </act>
  <act >
    <chapter number="1" title="Fire">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann">It burns.</scene>
      <scene title="Chapter 1: Fire - Scene 2" number="2" pointOfView="Ann"/>
    </chapter>
  </act>
</novel>`,
  },
  chapters_scenes: {
    '{act}{act.title}{act.next}{scene.act}{chapter.act} {chapter.title}': ' Water & Ice',
    '{act.summary(scene.next.next)}': `<outline>
  <chapter number="1" title="Fire">
    <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann"/>
    <scene title="Chapter 1: Fire - Scene 2" number="2" pointOfView="Ann">Out.</scene>
  </chapter>
</outline>`,
    '{act.fullText(scene.next.next)}{act.fullText(act.next)}': `<novel>
  <chapter number="1" title="Fire">
      <scene title="Chapter 1: Fire - Scene 1: End" number="1" subtitle="End" pointOfView="Ann">
        It burns.
      </scene>
      <scene title="Chapter 1: Fire - Scene 2" number="2" pointOfView="Ann"/>
  </chapter>
</novel>`,
    '{novel.outlineStats}': `<novel title="The Weir" tense="past" pov="Ann" word_count="18">
  <chapter number="1" title="Water &amp; Ice" scene_count="2" word_count="13"/>
  <chapter scene_count="1" word_count="3"/>
  <chapter number="1" title="Fire" scene_count="2" word_count="2"/>
</novel>`,
  },
  scenes_only: {
    '{chapter}{chapter.title}{chapter.next}{scene.chapter}{act}': '',
    '{scene.title}|{scene.previous.title}|{scene.title(scene.previous)}': `Scene 2|${water} - Scene 1|${water} - Scene 1`,
    '{chapter.summary}': `<scene title="Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">Ann comes.</scene>
<scene title="Scene 2" number="2" pointOfView="Ann">She waits.
He comes.</scene>`,
    '{chapter.fullText}': `<scene title="Scene 1: Rain" number="1" subtitle="Rain" pointOfView="Ann">It rains.

  She comes.</scene>
<scene title="Scene 2" number="2" pointOfView="Ann">She waits.

  Later.</scene>`,
    '{storyToCome}': `<storyToCome>
  <scene title="Scene 3" number="3" pointOfView="Bob"/>
  <scene title="Scene 4: End" number="4" subtitle="End" pointOfView="Ann"/>
</storyToCome>`,
    '{novel.outlineStats}': `<novel title="The Weir" tense="past" pov="Ann" word_count="18">
  <scene title="Scene 1: Rain" number="1" subtitle="Rain" word_count="4"/>
  <scene title="Scene 2" number="2" word_count="9"/>
  <scene title="Scene 1" number="1" word_count="3"/>
  <scene title="Scene 1: End" number="1" subtitle="End" word_count="2"/>
  <scene title="Scene 2" number="2" word_count="0"/>
</novel>`,
  },
};
// Each mode becomes a test of its own and so starts with a fresh database. Object.entries widens
// the keys to string, hence the cast, and returning the promise makes the runner wait for it.
test.each(Object.entries(modes))('the long texts of a novel in the mode %s', (mode, texts) =>
  expectTexts(texts, { mode: mode as StructureMode }),
);
