/*
 * Sends requests through the bridge to a seeded program and checks what comes of them: stored
 * texts, events in a second window, reasons of errors, the sample novel and its exports. All tests
 * share one program, one page and one export folder. A test that opens the sample novel expects
 * that no copy of it exists yet, so the one before it has to delete its own. Requests that should
 * overlap are sent from inside the page, where many can be under way at once.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { MAIN_WINDOW } from '../../src/main/app/main-window';
import { readEntry } from '../support/archive';
import { startProgram } from '../support/program';
import { eventually } from '../support/waiting';

let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-exports-'));

beforeAll(async () => {
  running = await startProgram();
  page = running.page;
  // The `e2e` functions are there because the program was not started with `scripted: false`.
  await running.call('e2e.seedDb');
});
afterAll(async () => {
  await running.stop();
  rmSync(folder, { recursive: true });
});

test('a hundred texts that are saved at the same time are all stored', async () => {
  const stored = await page.evaluate(async () => {
    const { novels, acts, scenes, notes } = globalThis as unknown as Bridge;
    const { data: novel } = await novels.create({ title: 'The Weir' });
    const chapterId = (await acts.getOutline(novel.id)).data[0]!.chapters![0]!.id;
    // The full stop matters in the check below: "Text 1." is not part of "Text 11.", while "Text
    // 1" would be.
    const fifty = Array.from({ length: 50 }, (_, number) => `Text ${number}.`);
    const created = await Promise.all(
      fifty.map(async (text) => ({
        text,
        scene: (await scenes.create({ chapterId })).data.id,
        note: (await notes.create({ novelId: novel.id })).data.id,
      })),
    );
    // Sends fifty scenes and fifty notes without waiting in between, which makes the hundred.
    await Promise.all(
      created.flatMap(({ text, scene, note }) => {
        const content = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] };
        return [scenes.update(scene, { content }), notes.update(note, { content, name: text })];
      }),
    );
    return Promise.all(
      created.map(async ({ text, scene, note }) => {
        // Reads everything back after all the saving is done. A missing row makes `includes`
        // throw, and so fails the test too.
        const rows = [(await scenes.getOne(scene)).data, (await notes.getOne(note)).data];
        return rows.every((row) => JSON.stringify(row?.content).includes(text));
      }),
    );
  });
  expect(stored).toEqual(Array(50).fill(true));
});

test('changes are sent to all windows, each as one event', async () => {
  // A second window like the main one. Its own route serves to find it in the list.
  await running.program.windows.open({ ...MAIN_WINDOW, route: '/beside' });
  const other = (await running.windows()).find((window) => window.url().includes('/beside'))!;
  await other.evaluate(() => {
    const { loreEvents, textCheck } = globalThis as unknown as Bridge;
    // Kept on the global object, because the events arrive after this function has returned and
    // are read by a later call.
    const heard: unknown[] = [];
    Object.assign(globalThis, { heard });
    // Changes in the lore are noted as arrays and updates of the text check as plain ids, so that
    // they can be told apart below.
    loreEvents.onChange(({ action, ids }) => heard.push([action, ids.length]));
    textCheck.onUpdated(({ novelId }) => heard.push(novelId));
  });
  const novelId = await page.evaluate(async () => {
    const { novels, loreEntries, undoHistory } = globalThis as unknown as Bridge;
    const { data: novel } = await novels.create({ title: 'The Weir' });
    const { data: entry } = await loreEntries.create({ novelId: novel.id, name: 'Ann' });
    // Each change is awaited before the next, which fixes the order of the events.
    await loreEntries.update(entry.id, { name: 'Anna' });
    await loreEntries.delete(entry.id);
    // Undoing the deletion brings the entry back, and this is announced as `created`.
    await undoHistory.undo();
    return novel.id;
  });
  const heard = () => other.evaluate(() => (globalThis as unknown as { heard: unknown[] }).heard);
  // The events may arrive later than the replies to the requests.
  await eventually(async () => {
    const news = await heard();
    expect(news).toContain(novelId);
    // Compares the whole list, so an event that came twice would fail. The id of the novel may
    // come more than once.
    expect(news.filter(Array.isArray)).toEqual([
      ['created', 1],
      ['updated', 1],
      ['deleted', 1],
      ['created', 1],
    ]);
  });
});

// Each row holds the member, its channel and the reason. What follows is passed on as arguments,
// so the number of values differs.
test.each([
  ['languages.delete', 'languages:delete', 'Language is in use by one or more novels.', 'en-US'],
  ['scenes.update', 'scenes:update', 'Scene to update not found', 'gone', {}],
  ['notes.create', 'notes:create', 'Notes must belong to a novel.', {}],
])('%s fails with a clear reason', async (member, channel, reason, ...args) => {
  await expect(running.call(member, ...args)).rejects.toMatchObject({
    message: `Error invoking remote method '${channel}': Error: ${reason}`,
  });
});

test('an error tells the page whether the record was deleted or the program has failed', async () => {
  const codes = await page.evaluate(() => {
    const { acts, languages } = globalThis as unknown as Bridge;
    // The first request fails because there is no such record, the second because the language is
    // in use. The id `gone` just happens to be spelt like the code for a missing record.
    const failing = [acts.update('gone', {}), languages.delete('en-US')];
    return Promise.all(failing.map((request) => request.catch(({ code }) => code)));
  });
  expect(codes).toEqual(['gone', null]);
});

test('a sample novel that was just deleted can be opened again', async () => {
  const neonVale = { bundleId: 'neon-vale', locale: 'en' };
  const open = () => running.call('sampleNovel.importOrOpen', neonVale);
  const { data } = (await open()) as { data: { novelId: string } };
  // Not awaited, so that the novel is opened while its deletion is still under way. The copy gets
  // the same id, but must be a new one.
  const deletion = running.call('novels.delete', data.novelId);
  expect(await open()).toEqual({ data: { novelId: data.novelId, created: true } });
  await deletion;
  // The next test expects `created: true`, which needs the sample novel to be gone.
  await running.call('novels.delete', data.novelId);
});

test('the sample novel opens, and can be exported in each format', async () => {
  const neonVale = { bundleId: 'neon-vale', locale: 'en' };
  const { data } = (await running.call('sampleNovel.importOrOpen', neonVale)) as {
    data: { novelId: string };
  };
  const { novelId } = data;
  expect(data).toEqual({ novelId, created: true });
  // A second opening finds the novel that is there and does not import it again.
  expect(await running.call('sampleNovel.importOrOpen', neonVale)).toEqual({
    data: { novelId, created: false },
  });

  await page.evaluate((id) => {
    location.hash = `#/novels/${id}/manuscript/all`;
  }, novelId);
  const beginning = 'The sun left Vale at twelve minutes past one';
  await page.waitForFunction((text) => document.body.textContent.includes(text), {}, beginning);

  // Checks the reply and returns the bytes from the disk, since the content counts and not the
  // report of success.
  const exported = async (format: string, name: string) => {
    const outputPath = join(folder, name);
    const reply = await running.call('novelExport.exportNovel', { novelId, format, outputPath });
    expect(reply).toEqual({ success: true, filePath: outputPath });
    return readFileSync(outputPath);
  };
  // The export has to replace a file that exists. As the pattern below begins with `^`, nothing
  // old may remain in front.
  writeFileSync(join(folder, 'vale.md'), 'An older export.');
  // `.*` stays within the line of the title, while `[^]*` also runs across line breaks. The
  // beginning of the text must stand at the start of a line.
  expect(String(await exported('markdown', 'vale.md'))).toMatch(
    new RegExp(`^# Neon Vale - .*\n_by T. Amberlyn_\n\n## Act 1: The Black Glass\n[^]*\n${beginning}`),
  );
  expect(String(await exported('html', 'vale.html'))).toContain(`<p>${beginning}`);
  // Parsed in the page, because a browser has a `DOMParser` and Node has none.
  const paragraphs = await page.evaluate(
    (xml) => {
      const parsed = new DOMParser().parseFromString(xml, 'application/xml');
      return Array.from(parsed.getElementsByTagName('w:p'), (paragraph) => paragraph.textContent);
    },
    readEntry(await exported('docx', 'vale.docx'), 'word/document.xml'),
  );
  // Paragraph 0 is left out here. The next four are the author, the act, the chapter and the
  // scene, and the text begins in paragraph 5.
  expect(paragraphs.slice(1, 5)).toEqual([
    'by T. Amberlyn',
    'Act 1: The Black Glass',
    'Chapter 1: The Eighth of November',
    'Sun-Parting',
  ]);
  expect(paragraphs[5]).toContain(beginning);
});

test('a failed export keeps the older file and leaves no temporary one', async () => {
  const outputPath = join(folder, 'vale.md');
  writeFileSync(outputPath, 'An older export.');
  const request = { novelId: 'gone', format: 'markdown', outputPath };
  // An export that fails is reported in the reply. The call itself is not rejected.
  expect(await running.call('novelExport.exportNovel', request)).toEqual({
    success: false,
    error: 'Novel not found.',
  });
  expect(readFileSync(outputPath, 'utf8')).toBe('An older export.');
  // A name that ends with `.part` would be the rest of an export that was not finished.
  expect(readdirSync(folder).filter((name) => name.endsWith('.part'))).toEqual([]);
});
