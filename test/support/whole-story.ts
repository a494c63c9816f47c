import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { editorSchemas } from '#shared/documents/editor-schema';
import type { Act, Scene } from '#shared/records/structure';
import { sampleScene } from '../editor/sample-scene';
import type { startProgram } from './program';
import { paragraph } from './small-novel';
import { readStoryRows } from './story-rows';

/** The rows of all tables of the story. */
export type Story = Record<string, string[]>;

/** Reads the whole story of a running program from its database, to compare it before and after an undo. */
export function openStory({
  page,
  dataDir,
  call: request,
}: Pick<Awaited<ReturnType<typeof startProgram>>, 'page' | 'dataDir' | 'call'>) {
  const sqlite = new Sqlite(join(dataDir, 'app.db'), { readonly: true });
  const call = async <Answer = { id: string }>(member: string, ...args: unknown[]) =>
    ((await request(member, ...args)) as { data: Answer }).data;
  const pause = () => new Promise((resolve) => setTimeout(resolve, 50));
  const isSame = (one: Story, other: Story) => one === other || JSON.stringify(one) === JSON.stringify(other);

  let [known, version]: [story?: Story, version?: unknown] = [];
  const read = (): Story => {
    // SQLite changes this number when somebody else has written.
    const current = sqlite.pragma('data_version', { simple: true });
    if (!known || current !== version) {
      const tables = Object.entries(readStoryRows(sqlite));
      known = Object.fromEntries(tables.map(([table, rows]) => [table, rows.map(withoutDefaults).sort()]));
      version = current;
    }
    return known;
  };
  /**
   * Makes the page save what was typed, as when it closes. A page that closes also types the keys that wait for an answer, so
   * that comes first.
   */
  const save = async () => {
    const saveWhenAnswered = (end: number) => {
      const isAnswerDue: () => boolean = Reflect.get(window, 'isAnswerDue');
      return (!isAnswerDue() || Date.now() > end) && window.dispatchEvent(new Event('beforeunload'));
    };
    await page.waitForFunction(saveWhenAnswered, {}, Date.now() + 3000);
    await pause();
    return !(await page.$('[data-saving-status=dirty], [data-saving-status=saving]'));
  };
  /** Whether the story becomes as expected within a few seconds. */
  const becomes = async (expected: Story) => {
    for (const end = Date.now() + 3000; Date.now() < end; await pause()) {
      if (isSame(read(), expected)) return true;
      // While the program undoes, nothing is unsaved, and the page must not seem to close.
      if (await page.$('[data-saving-status=dirty]')) await save();
    }
    return false;
  };
  /** The first difference of each table. */
  const differenceTo = (expected: Story) => {
    const now = read();
    const differences = Object.entries(expected).flatMap(([table, rows]) => {
      const [one, other] = [rows.join(), now[table]!.join()];
      let start = 0;
      while (one[start] === other[start] && start < one.length) start += 1;
      const around = (text: string) => text.slice(Math.max(0, start - 60), start + 100);
      return one === other ? [] : [`leaves ${table}: ${around(other)}\ninstead of ${around(one)}`];
    });
    return differences.join('\n');
  };

  return {
    pause,
    isSame,
    read,
    close: () => sqlite.close(),
    /** Waits until everything is saved, and the story no longer changes. */
    async saved(): Promise<Story> {
      let [last, since] = [read(), Date.now()];
      while (Date.now() - since < 400) {
        const isSaved = await save();
        const now = read();
        if (!isSaved || !isSame(now, last)) [last, since] = [now, Date.now()];
      }
      return last;
    },
    /**
     * Undoes or redoes, and returns what differs then. The history may ask first if the changed thing is not on the page.
     */
    async step(direction: 'undo' | 'redo', expected: Story): Promise<string> {
      await page.keyboard.down('Control');
      await page.keyboard.press(direction === 'undo' ? 'z' : 'y');
      await page.keyboard.up('Control');
      if (await becomes(expected)) return '';
      const offered = await page.$('[role=menuitem]:focus');
      await offered?.press('Enter');
      return offered && (await becomes(expected)) ? '' : `${direction} ${differenceTo(expected)}`;
    },

    /** Creates a novel with everything that a page can show, most of it in the first of its two scenes. */
    async writeNovel() {
      const { id: novelId } = await call('novels.create', { title: 'The Weir' });
      const [act] = await call<Act[]>('acts.getOutline', novelId);
      const chapter = act!.chapters![0]!;
      const first = chapter.scenes![0]!.id;
      const description = JSON.stringify(paragraph('Rows.'));
      const mara = await call('loreEntries.create', { novelId, name: 'Mara', description });
      const tom = await call('loreEntries.create', {
        novelId,
        name: 'Tom',
        aliases: ['Tommy'],
        tags: ['old'],
      });
      const addDetail = (name: string, type: string) => call('loreFields.create', { novelId, name, type });
      const [past, home, mood, friends] = [
        await addDetail('Past', 'text'),
        await addDetail('Home', 'line'),
        await addDetail('Mood', 'dropdown'),
        await addDetail('Friends', 'lore_reference'),
      ];
      await addDetail('Future', 'text');
      const addMood = (label: string) =>
        call('loreFieldSelectOptions.create', { loreFieldId: mood.id, label });
      const [sad] = [await addMood('Sad'), await addMood('Glad')];
      const changedFields = {
        [past.id]: { textarea: { contents: JSON.stringify(paragraph('A doctor.')) } },
        [home.id]: { textarea: { contents: 'The mill' } },
        [mood.id]: { select: { values: [sad.id] } },
        [friends.id]: { reference: { entryIds: [tom.id] } },
      };
      await call('loreEntries.update', mara.id, { changedFields });
      const note = await call('notes.create', { novelId, name: 'Oars', content: paragraph('Two of them.') });
      const details = { summary: 'They wait.', subtitle: 'Ferry', pov: { type: 'first_person' } };
      await call('scenes.update', first, details);
      await call('scenesToLoreEntries.create', { sceneId: first, loreEntryId: mara.id });
      const { id: second } = await call<Scene>('scenes.create', { chapterId: chapter.id });
      for (const [sceneId, content] of [
        [first, sampleScene()],
        [second, paragraph('Low tide.')],
      ] as const) {
        await call('scenes.update', sceneId, { content });
        await call('sceneRevisions.create', { sceneId, content });
      }
      return { novelId, first, second, entry: mara.id, note: note.id };
    },
  };
}

/** Leaves out what only an editor adds to a text: the ids of its blocks, and attributes with default values. */
function withoutDefaults(row: string): string {
  return JSON.stringify(JSON.parse(row), (_, value) => {
    // A custom detail contains its text in a JSON of its own.
    if (typeof value === 'string' && value.startsWith('{"textarea"')) return withoutDefaults(value);
    if (typeof value !== 'string' || !value.startsWith('{"type":"doc"')) return value;
    const document = editorSchemas.scene.nodeFromJSON(JSON.parse(value));
    return JSON.stringify(document, (name, part) => (name === 'id' ? undefined : part));
  });
}
