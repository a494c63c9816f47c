/*
 * Runs the context loader against a fresh test database and checks what a prompt would get to
 * read. Some tests render small templates through the real scope, others look at the returned
 * context or the thrown error. The fixtures pair a visible “Told.” with “Hidden.” in a section
 * closed to models, so a leak shows up as plain text. Several tests change the stored rows after
 * the setup, as a writer may do while a request waits.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import { Template } from '#shared/prompts/language/index';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import {
  loreEntriesTable,
  loreEntriesToLoreFields,
  loreFieldsTable,
  notesTable,
  novelsTable,
  scenesTable,
  seriesTable,
} from '../storage/schema';
import { ContextDataLoader, type PromptContext } from './context';
import { buildScope } from './scope';

const block = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] });
const content = {
  type: 'doc' as const,
  content: [
    block('Told.'),
    { type: 'collapsible', attrs: { hideFromAi: true }, content: [block('Hidden.')] },
  ],
};

let db: ReturnType<typeof createTestDatabase>['db'];
let contexts: ContextDataLoader;
beforeEach(() => {
  ({ db } = createTestDatabase());
  insertSmallNovel(db, { scene: 'It rains.' });
  contexts = new ContextDataLoader(db);
  const novelId = 'novel';
  db.insert(seriesTable).values({ id: 'series', title: 'Rivers' }).run();
  // Each entry covers one case: Ann has blanks around the name, Bob is hidden from models, Cyd has
  // a blank name and private notes, and the river belongs to a series instead of a novel.
  db.insert(loreEntriesTable)
    .values([
      { id: 'ann', novelId, type: 'character', name: ' Ann ', description: JSON.stringify(content) },
      { id: 'bob', novelId, type: 'character', name: 'Bob', description: 'Did it.', aiVisibility: 'hidden' },
      { id: 'cyd', novelId, type: 'character', name: ' ', notes: 'Private.' },
      { id: 'river', seriesId: 'series', type: 'location', name: 'River' },
    ])
    .run();
  db.insert(loreFieldsTable).values({ id: 'past', name: 'Backstory', type: 'text', novelId }).run();
  const value = { textarea: { contents: JSON.stringify(content) } };
  db.insert(loreEntriesToLoreFields)
    .values({ loreEntryId: 'ann', loreFieldId: 'past', content: value })
    .run();
  // The second note has no novel, and the loader treats it as not found.
  db.insert(notesTable)
    .values([
      { id: 'note', novelId, name: 'Plan', content },
      { id: 'loose', name: 'No novel' },
    ])
    .run();
});

const read = (template: string, context: PromptContext) =>
  new Template(template).renderAsync(buildScope(db, context, [], {}, {}), {
    strict: true,
    nullSafeMemberAccess: true,
  });

const rewrite = { promptId: '', inputValues: {}, sourceText: 'Old.' };
const ofField = {
  ...rewrite,
  targetType: 'loreEntry',
  loreEntryId: 'ann',
  fieldKind: 'custom_text',
} as const;

test('a note or a lore text takes the place of the scene, without a chapter, an act or neighbours', async () => {
  // Each variable in `around` must render as nothing, so the expected output is the scene tag
  // alone.
  const note = contexts.fetchTextEnhancementContext({ ...rewrite, targetType: 'note', noteId: 'note' });
  const around =
    '{act}{act.title}{act.summary}{chapter.id}{chapter.title}{chapter.fullText}{scene.act}{scene.previous}{storySoFar}{storyToCome}{pov.character}';
  expect(await read(`${around}{scene}`, note)).toBe(
    '<scene title="Chapter 1 - Scene 1: Plan" number="1" subtitle="Plan">Told.</scene>',
  );
  // The scope was not given and falls back to `selection`. The blank at the end is what remains
  // before the empty `dialogueLine`.
  expect(await read('{message} {textEnhancement.scope} {dialogueLine}', note)).toBe('Old. selection ');

  const field = contexts.fetchTextEnhancementContext({ ...ofField, fieldId: 'past' });
  expect(await read('{scene.subtitle}: {scene.plainText}', field)).toBe('Ann > Backstory: Told.');
  expect(await read('{textEnhancement.targetLabel}, {textEnhancement.fieldLabel}', field)).toBe(
    'Ann, Backstory',
  );
  const description = contexts.fetchTextEnhancementContext({ ...ofField, fieldKind: 'description' });
  expect(await read('{scene.subtitle}: {scene.plainText}', description)).toBe('Ann > Description: Told.');
});

test('text that the writer has hidden while its request was waiting is not sent', () => {
  db.update(scenesTable).set({ content }).where(eq(scenesTable.id, 'scene')).run();
  // “Hidden.” is not in the prose that a model may read, so the summary drops that paragraph,
  // while a rewrite that contains it is refused as a whole below.
  const request = { promptId: '', sceneId: 'scene', appliedProse: 'Told.\n\nHidden.' };
  const { summaryUpdate } = contexts.fetchSceneSummaryContext(request);
  expect(summaryUpdate).toMatchObject({ appliedProse: 'Told.', sceneProseContext: 'Told.' });
  for (const target of [
    { targetType: 'scene', sceneId: 'scene' },
    { targetType: 'note', noteId: 'note' },
    { ...ofField, fieldId: 'past' },
  ] as const) {
    const rewriting = (sourceText: string) => () =>
      contexts.fetchTextEnhancementContext({ ...rewrite, ...target, sourceText });
    expect(rewriting('Told.')).not.toThrow();
    expect(rewriting('Told.\n\nHidden.')).toThrow('kept from the AI');
  }
});

test('a lore text that the writer keeps from models is not rewritten', () => {
  // NSFW is on by default here, unlike in the loader, so that a refusal comes from the entry or
  // detail itself unless a test turns it off.
  const rewriting =
    (target: object, isNsfw = true) =>
    () =>
      contexts.fetchTextEnhancementContext({ ...ofField, ...target }, isNsfw);
  const detail = { fieldId: 'past' };
  const sendDetail = (aiContext: 'nsfw' | 'never') => db.update(loreFieldsTable).set({ aiContext }).run();
  sendDetail('nsfw');
  expect(rewriting(detail)).not.toThrow();
  expect(rewriting(detail, false)).toThrow('Only NSFW prompts');
  sendDetail('never');
  expect(rewriting(detail)).toThrow('kept from the AI');
  // The detail is still set to `never`. This request has no field id, so the setting of a detail
  // does not touch the description.
  const description = { fieldKind: 'description' };
  expect(rewriting(description)).not.toThrow();
  expect(rewriting({ ...description, loreEntryId: 'bob' })).toThrow('hidden or archived');
  db.update(loreEntriesTable).set({ state: 'archived' }).run();
  expect(rewriting(description)).toThrow('hidden or archived');
});

test('the description of a speaking character leaves out everything hidden from models', () => {
  // A lone blank before the cursor still counts as the start of the text.
  const line = { promptId: '', sceneId: 'scene', textBeforeCursor: ' ', textAfterCursor: '' };
  const speaker = (loreEntryId: string) => contexts.fetchDialogueLineContext({ ...line, loreEntryId });
  expect(speaker('ann')).toMatchObject({
    isStartOfText: true,
    dialogueLine: { characterName: 'Ann', characterDescription: 'Told.' },
  });
  // Without a readable description the name steps in, so Bob is described as “Bob”. Cyd has no
  // usable name either and gets an empty description; the notes stay out.
  expect(speaker('bob').dialogueLine).toMatchObject({ characterName: 'Bob', characterDescription: 'Bob' });
  expect(speaker('cyd').dialogueLine).toMatchObject({
    characterName: 'Unnamed character',
    characterDescription: '',
  });
});

test('the text after a beat is the scene without the text before it, also with several beats', async () => {
  const beat = (id: string) => ({ type: 'beat', attrs: { id }, content: [block(`Go, ${id}.`)] });
  // Reuses the hidden section. Placed after the first beat, it must not show up in the text that
  // follows.
  const [hidden] = content.content.slice(1);
  // “It rains.” stands on both sides of the beats. Only the copy before the beat may be taken
  // away, so the later one has to survive.
  const text = [
    block('It rains.'),
    beat('one'),
    hidden!,
    block('She ran.'),
    beat('two'),
    block('It rains.'),
    block('Still.'),
  ];
  const written = { type: 'doc' as const, content: text };
  db.update(scenesTable).set({ content: written }).where(eq(scenesTable.id, 'scene')).run();
  const after = (beatNodeId: string) =>
    read(
      '{without(scene.plainText, textBefore)}',
      contexts.fetchContext({ promptId: '', inputValues: {}, sceneId: 'scene', beatNodeId }),
    );
  expect(await after('one')).toBe('She ran.\n\nIt rains.\n\nStill.');
  expect(await after('two')).toBe('It rains.\n\nStill.');
});

test('an entry of a series is rewritten for the open novel', async () => {
  const at = { tense: 'past', language: 'en', createdAt: '2026-01-01', seriesId: 'series' } as const;
  db.insert(novelsTable)
    .values([
      { ...at, id: 'first', title: 'Source', updatedAt: '2026-01-02' },
      { ...at, id: 'second', title: 'Mouth', updatedAt: '2026-01-03' },
    ])
    .run();
  const novelFor = (novelId?: string) =>
    contexts.fetchTextEnhancementContext({ ...ofField, loreEntryId: 'river', novelId }).novelId;
  // The small novel is not in the series, so asking for it gives the same answer as asking for
  // none: “second”, changed a day after “first”.
  expect([novelFor('first'), novelFor('novel'), novelFor()]).toEqual(['first', 'second', 'second']);
});

test('a request about a missing note or entry fails', () => {
  const ofNote = (noteId: string) => () =>
    contexts.fetchTextEnhancementContext({ ...rewrite, targetType: 'note', noteId });
  expect(ofNote('gone')).toThrow('Note with ID gone not found.');
  expect(ofNote('loose')).toThrow('Note with ID loose not found.');
  // The entry exists, but its series has no novel yet and so no story to render it in.
  expect(() => contexts.fetchTextEnhancementContext({ ...ofField, loreEntryId: 'river' })).toThrow(
    'Lore entry with ID river not found.',
  );
});
