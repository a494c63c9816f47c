/*
 * Builds the fixture stories from nested object literals: the outer keys are act titles, the inner
 * keys chapter titles, and the arrays hold scenes. `seedStructure` turns such a literal into rows
 * through the factories and returns the scene ids, which are then joined to the label ids from
 * `seedLabels`. Parents are created before their children at each level, because a child needs the
 * id of its parent. The chats and the note go straight into the database instead.
 */
import type { Database } from '../storage/database';
import { notesTable, scenesLabelsTable } from '../storage/schema';
import { insertConversation, minutesAgo } from './conversations';
import { documentOf, type TestFactories } from './factories';
import { FIRST_CHARACTER_ID, seedLore } from './lore';

/** Adds a series with a novel in each structure mode, and an empty one. */
export function seedStories(db: Database, factories: TestFactories): void {
  const { seriesFactory, novelFactory } = factories;
  const labels = seedLabels(factories);
  const { id: seriesId } = seriesFactory({ title: 'My Test Series' });

  novelFactory({ seriesId, title: 'My Test Novel' });
  const withActs = novelFactory({
    seriesId,
    title: 'Novel with Multiple Acts',
    pov: { type: 'third_person_limited', characterId: FIRST_CHARACTER_ID },
  });
  const actless = novelFactory({ seriesId, title: 'Novel without Acts', structureMode: 'chapters_scenes' });
  const scenesOnly = novelFactory({ seriesId, title: 'Scenes Only Novel', structureMode: 'scenes_only' });

  // The act and the chapter have empty titles here: a novel of scenes alone still stores its two
  // scenes below one of each.
  seedStructure(factories, scenesOnly.id, { '': { '': [{}, {}] } });
  seedNoteAndChats(db, withActs.id);
  seedLore(db, factories, withActs);
  // The ids come in reading order and the first is skipped. 'The Second Chapter' is empty and adds
  // no id, so `third` is the scene in the second act.
  const [, second, third] = seedStructure(factories, withActs.id, {
    'The First Act': {
      'The First Chapter': [
        { summary: 'A factory scene summary #1', text: 'This is the first pre-seeded scene.' },
        { summary: 'A factory scene summary #2', text: 'This is the second pre-seeded scene.' },
      ],
      'The Second Chapter': [],
    },
    'The Second Act': {
      'The Third Chapter': [
        { summary: 'A factory scene summary #3', text: 'This scene is in the second act.' },
      ],
    },
  });
  // Each pair becomes one row, so the third scene gets two labels. The texts must match those in
  // `seedLabels` exactly, since the lookup by text is not checked.
  for (const [sceneId, label] of [
    [second!, 'Status: Needs Review'],
    [third!, 'Status: Complete'],
    [third!, 'Character Arc'],
  ] as const) {
    db.insert(scenesLabelsTable)
      .values({ sceneId, labelId: labels.get(label)! })
      .run();
  }
  seedStructure(factories, actless.id, {
    'Hidden Act Container': {
      'Actless Chapter One': [
        { summary: 'Actless scene summary #1', text: 'Actless chapter scene one.' },
        { summary: 'Actless scene summary #2', text: 'Actless chapter scene two.' },
      ],
      'Actless Chapter Two': [],
    },
  });
}

function seedLabels({ labelFactory }: TestFactories): Map<string, string> {
  // The factories are called in this order, which differs from `position`: 'Plot Point' is created
  // second but has position 3.
  const labels = [
    { label: 'Status: Draft', color: 'orange', position: 0 },
    { label: 'Plot Point', color: 'blue', position: 3 },
    { label: 'Status: Needs Review', color: 'yellow', position: 1 },
    { label: 'Status: Complete', color: 'green', position: 2 },
    { label: 'Character Arc', color: 'purple', position: 4 },
  ];
  return new Map(labels.map((label) => [label.label, labelFactory(label).id]));
}

/** The scenes of a novel, by the titles of their act and chapter. */
type Structure = Record<string, Record<string, { summary?: string; text?: string }[]>>;

/** Returns the ids of the scenes in reading order. */
function seedStructure(
  { actFactory, chapterFactory, sceneFactory }: TestFactories,
  novelId: string,
  acts: Structure,
): string[] {
  // Positions start at 1 and begin again in each parent: 'The Third Chapter' is the first of its
  // act and gets 1. Object keys keep the order in which they are written, except that titles like
  // '12' would move to the front.
  return Object.entries(acts).flatMap(([title, chapters], index) => {
    const { id: actId } = actFactory({ novelId, title, position: index + 1 });
    return Object.entries(chapters).flatMap(([title, scenes], index) => {
      const { id: chapterId } = chapterFactory({ actId, title, position: index + 1 });
      return scenes.map(({ summary, text }, index) => {
        // Without a text the factory gets neither summary nor content, so a summary given alone
        // would be dropped. An empty text still counts as one.
        const fixed = text === undefined ? {} : { summary, content: documentOf(text) };
        return sceneFactory({ chapterId, position: index + 1, ...fixed }).id;
      });
    });
  });
}

function seedNoteAndChats(db: Database, novelId: string): void {
  const content = documentOf('Seeded note content.');
  db.insert(notesTable).values({ novelId, name: 'Seeded Note', content }).run();

  // Minutes before now: Alpha was created 60 and updated 30 minutes ago. Sorted by the last
  // update, the newest first, the chats are Gamma, Beta, Alpha.
  for (const [name, created, updated] of [
    ['Alpha', 60, 30],
    ['Beta', 40, 20],
    ['Gamma', 20, 10],
  ] as const) {
    const title = `Seeded Chat ${name}`;
    insertConversation(db, {
      novelId,
      title,
      createdAt: minutesAgo(created),
      updatedAt: minutesAgo(updated),
      branches: [
        {
          title: 'Main',
          createdAt: minutesAgo(created),
          messages: [
            { role: 'user', content: `Hello from ${title}.`, createdAt: minutesAgo(5) },
            { role: 'assistant', content: `Reply from ${title}.`, createdAt: minutesAgo(4) },
          ],
        },
      ],
    });
  }
}
