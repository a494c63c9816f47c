/*
 * Types into different fields of the program, kills its processes right after the last key and
 * checks that nothing typed was lost. All tests share one data folder, so later ones find the data
 * of earlier ones and pick out their own rows, mostly by id. Results are read either by a second
 * program or straight from the database file once the first program has ended. The last test
 * covers the browser's own local storage instead, with an ordinary stop and a delayed writer.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, expect, test } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { LoreEntry } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import type { Act, Scene } from '#shared/records/structure';
import { startForTest } from '../support/program';
import { startedBy } from '../support/start-to-kill';
import { eventually } from '../support/waiting';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-logout-'));
afterAll(() => rmSync(dataDir, { recursive: true, force: true }));

/** Ends all processes at once, after the browser has passed on the last keys. */
async function logOut(
  { call, program, stop }: Awaited<ReturnType<typeof startForTest>>,
  processes: number[],
) {
  await call('appInfo.getInfo');
  // Callers collect these ids before they type, so only one short call lies between the last key
  // and the signals.
  for (const pid of processes) process.kill(pid, 'SIGTERM');
  // Waits for the program to end by itself, which gives it the time to save; only then is the rest
  // stopped.
  await program.ended;
  await stop();
}

/** Reads a table of the closed database. */
function readTable(table: string) {
  // Needs the program to have ended, so that the file holds its last writes. The table name goes
  // into the query as it is, because SQL cannot bind names as parameters; callers pass fixed
  // names. Columns keep their database names, such as `novel_id`.
  const sqlite = new Sqlite(join(dataDir, 'app.db'));
  const rows = sqlite.prepare(`select * from ${table}`).all() as Record<string, string>[];
  sqlite.close();
  return rows;
}

test('text typed right before a logout is saved and can be undone', async () => {
  const started = await startForTest({ scripted: false, dataDir });
  const { page, call } = started;
  const { data: novel } = (await call('novels.create', { title: 'The Weir' })) as { data: { id: string } };
  const { data: acts } = (await call('acts.getOutline', novel.id)) as { data: Act[] };
  const sceneId = acts[0]!.chapters![0]!.scenes![0]!.id;
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  await page.waitForSelector('.scene-text .ProseMirror');
  // The summary is typed first and left for the manuscript, so two fields have fresh text when the
  // processes end.
  await page.locator('.scene-summary [role="textbox"]').click();
  await page.keyboard.type('The river rises');
  await page.focus('.scene-text .ProseMirror');
  const processes = startedBy(process.pid);
  await page.keyboard.type('First line.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('The river ro');
  await logOut(started, processes);

  const next = await startForTest({ scripted: false, dataDir });
  const read = async () => ((await next.call('scenes.getOne', sceneId)) as { data: Scene }).data;
  const scene = await read();
  expect(scene.summary).toBe('The river rises');
  // The last word is cut off on purpose: saving must not depend on a finished word or line. The
  // number of line breaks between the paragraphs is left open.
  expect(docToPlainText(scene.content as EditorDocument)).toMatch(/^First line\.\n+The river ro$/);

  await next.page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  // The editor of the new program has seen none of this typing, so the undo has to come from
  // stored history. A single Ctrl+Z is expected to empty the text.
  await next.page.locator('.scene-text .ProseMirror').click();
  await next.page.keyboard.down('Control');
  await next.page.keyboard.press('z');
  await next.page.keyboard.up('Control');
  await eventually(async () =>
    expect(docToPlainText((await read()).content as EditorDocument).trim()).toBe(''),
  );
  await next.stop();
});

test('text typed in the lore right before a logout is saved', async () => {
  const started = await startForTest({ scripted: false, dataDir });
  const { page, call } = started;
  const { data: novel } = (await call('novels.create', { title: 'The Ferry' })) as { data: { id: string } };
  const { data: mara } = (await call('loreEntries.create', { novelId: novel.id, name: 'Mara' })) as {
    data: LoreEntry;
  };
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  await page.locator(`[data-stop="${mara.id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  const processes = startedBy(process.pid);
  await page.keyboard.type('She rows agai');
  await logOut(started, processes);

  // Reads the row directly rather than through a second program, so this shows what was on the
  // disk right after the logout.
  const entry = readTable('lore_entries').find(({ id }) => id === mara.id)!;
  expect(docToPlainText(JSON.parse(entry.description!))).toBe('She rows agai');
});

test('an entry that was just created is kept after a logout', async () => {
  const started = await startForTest({ scripted: false, dataDir });
  const { page, call } = started;
  const { data: novel } = (await call('novels.create', { title: 'The Mill' })) as { data: { id: string } };
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  await page.locator('[aria-label="Create new lore entry"]').click();
  await page.locator('[role=menuitem]::-p-text(Character)').click();
  // Keys go to whatever has the focus, so typing must wait until the name field of the new entry
  // has it.
  await page.waitForSelector('[aria-label="Lore entry name"]:focus');
  const processes = startedBy(process.pid);
  await page.keyboard.type('Old To');
  await logOut(started, processes);

  const entries = readTable('lore_entries').filter(({ novel_id }) => novel_id === novel.id);
  // Comparing the whole list also rules out a second row for the same entry, such as one saved
  // under an earlier name.
  expect(entries.map(({ name, type }) => [name, type])).toEqual([['Old To', 'character']]);
});

test('a note that was renamed right before a logout keeps its name', async () => {
  const started = await startForTest({ scripted: false, dataDir });
  const { page, call } = started;
  const { data: novel } = (await call('novels.create', { title: 'The Lock' })) as { data: { id: string } };
  const { data: note } = (await call('notes.create', { novelId: novel.id, name: 'Bo' })) as { data: Note };
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novel.id}/manuscript/all`);
  await page.locator('aside [role=tab][aria-label="Note Book"]').click();
  await page.locator(`[data-stop="${note.id}"]`).click();
  await page.waitForSelector('[aria-label="Note name"]:focus');
  const processes = startedBy(process.pid);
  // The note is called "Bo" and the field has the focus with the cursor at its end, so the letters
  // complete it to "Boats and oar".
  await page.keyboard.type('ats and oar');
  await logOut(started, processes);

  expect(readTable('notes').find(({ id }) => id === note.id)!.name).toBe('Boats and oar');
});

// Each row gives the words for the title, the table and column to read, the page to open and the
// field to type in. The language page takes no novel id, but a novel is created for every row to
// keep the steps alike.
test.each([
  ['a novel', 'novels', 'title', (id: string) => `/novels/${id}/settings/meta`, 'input[name=title]'],
  ['a label', 'labels', 'label', (id: string) => `/novels/${id}/settings/labels`, '[data-label-id] input'],
  ['a language', 'languages', 'name', () => '/settings', '[data-language-id] input'],
])(
  'letters typed in the name of %s right before a logout are saved',
  async (_, table, name, pageFor, field) => {
    const started = await startForTest({ scripted: false, dataDir });
    const { page, call, go } = started;
    const { data: novel } = (await call('novels.create', { title: 'The Lock' })) as { data: { id: string } };
    await go(pageFor(novel.id));
    await page.locator(field).click();
    // Moves behind the existing name, as a click may put the cursor anywhere in it.
    await page.keyboard.press('End');
    const processes = startedBy(process.pid);
    await page.keyboard.type(' Keepe');
    await logOut(started, processes);

    // Looks through all rows, because the field is simply the first match on the page and the id
    // of its row is not known here.
    expect(readTable(table).map((row) => row[name])).toContainEqual(expect.stringMatching(/ Keepe$/));
  },
);

test('the local storage is kept even if the browser writes it to the disk late', async () => {
  const first = await startForTest({ scripted: false, dataDir });
  await first.page.evaluate(() => localStorage.setItem('place', 'by the weir'));
  // Finds the browser's storage process by its command line. This reads `/proc`, so the test needs
  // Linux.
  const writers = startedBy(process.pid).filter((pid) =>
    readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('StorageService'),
  );
  // With none or several matches, the signals below could miss the process that writes the
  // storage.
  expect(writers).toHaveLength(1);
  // Freezes the writer so that it cannot save yet, and wakes it a second later. The timer must be
  // set before the stop is awaited, or nothing would wake the process while the program shuts
  // down.
  process.kill(writers[0]!, 'SIGSTOP');
  setTimeout(() => process.kill(writers[0]!, 'SIGCONT'), 1000);
  await first.stop();

  const next = await startForTest({ scripted: false, dataDir });
  // The value can only be here if the shutdown left the delayed writer enough time to finish.
  expect(await next.page.evaluate(() => localStorage.getItem('place'))).toBe('by the weir');
  await next.stop();
});
