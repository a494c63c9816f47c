/*
 * Measures the revisions of a long novel in three places: the comparison of two texts, the listing
 * in the main process and the counting in the page. `writePast` fills the database and closes it
 * before the program starts on the same folder. The page is then reloaded for each of five rounds,
 * `openHistory` returns its longest hold, and `copyPage` gives the floor of that round. `fastest`
 * reduces these pairs to one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildStory } from '../src/main/app/story';
import { openDatabase } from '../src/main/storage/database';
import { docToPlainText } from '../src/shared/documents/index';
import { diffParagraphs } from '../src/ui/revisions/diff';
import { longNovel, storeLongNovel, writeLongScene } from '../test/support/long-novel';
import { startProgram } from '../test/support/program';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';
import { copyPage } from './page-copy';
import { fastest, type Pair } from './times';

/**
 * Also the number of rows for which `openHistory` waits, so the list must show all that
 * `writePast` creates.
 */
const revisions = 200;

/** Measures listing and counting the revisions of a long novel, and comparing one of its scenes. */
export async function measureRevisions(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongNovel(dataDir);
  const answering = await writePast(dataDir);
  const program = await startProgram({ scripted: false, dataDir });
  try {
    const { page } = program;
    await page.setViewport({ width: 1300, height: 900 });
    const holds: Pair[] = [];
    for (let round = 0; round < 5; round += 1) {
      // The page reloads, so that it has no revisions in its cache.
      await page.evaluate(() => void setTimeout(() => location.replace('#/novels')));
      await page.waitForFunction(() => location.hash === '#/novels');
      // Waiting begins before the reload is requested, because a navigation that ended earlier
      // would be missed.
      await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
      await page.waitForFunction((title) => document.body.textContent.includes(title), {}, longNovel.title);
      // The function is sent to the page as source text. It cannot see the constants of this
      // module, so they are passed as arguments.
      const takes = await page.evaluate(openHistory, longNovel.id, revisions);
      holds.push({ takes, floor: await page.evaluate(copyPage) });
    }
    return [
      { name: 'compare two versions of a scene of 5,000 words', ...(await measureComparison()), limit: 2 },
      { name: 'list 200 revisions: longest hold of the main loop', ...answering, limit: 2 },
      {
        name: 'count what has changed since each: longest hold of the page',
        ...fastest(holds),
        limit: 1.25,
      },
    ];
  } finally {
    await program.stop();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

/** Creates revisions by adding words to one paragraph of a scene after another. */
async function writePast(dataDir: string): Promise<Pair> {
  const handles = openDatabase(join(dataDir, 'app.db'));
  const { scenes, sceneRevisions, novelRevisions } = buildStory(handles);
  for (let number = 0; number < revisions; number += 1) {
    // Steps of 7 reach all 150 scenes before one repeats. Number 150 returns to `scene-1`, but
    // changes paragraph 6 with seven repetitions, where number 0 changed paragraph 0 with one.
    const scene = (number * 7) % 150;
    const content = writeLongScene(scene + 1);
    const text = content.content![number % 8]!.content![0]!;
    text.text = `${'and then '.repeat(1 + (number % 9))}${text.text}`;
    scenes.update(`scene-${scene + 1}`, { content });
    sceneRevisions.create({ sceneId: `scene-${scene + 1}`, content });
  }
  const list = async () => novelRevisions.history(longNovel.id);
  const hold = await besideNovelCopy(5, list);
  handles.sqlite.close();
  return hold;
}

/** Measures the comparison of two texts that differ in every third word, so that no paragraph is equal. */
function measureComparison(): Promise<Pair> {
  const paragraphs = [1, 2, 3].flatMap((scene) => docToPlainText(writeLongScene(scene)).split('\n\n'));
  const before: string[] = [];
  // The update runs after the push and counts the paragraph just added. The loop therefore ends
  // with the first paragraph that brings the total to 5,000 words or more.
  for (let words = 0; words < 5000; words += before.at(-1)!.split(' ').length)
    before.push(paragraphs[before.length]!);
  // Keeps two words and replaces the third: 'a b c d e f' becomes 'a b otherwise d e otherwise'.
  // One or two words left at the end stay as they are.
  const rewrite = (text: string) => text.replace(/(\S+ \S+ )\S+/g, '$1otherwise');
  const [older, now] = [before, before.map(rewrite)].map((text) => text.join('\n\n'));
  const compare = async () => diffParagraphs(older!, now!);
  return besideNovelCopy(15, compare);
}

/** Runs in the page. Returns the longest time that a key would have to wait after the list has appeared. */
async function openHistory(novelId: string, count: number): Promise<number> {
  const until = async (isDone: () => boolean) => {
    while (!isDone()) await new Promise((resolve) => setTimeout(resolve, 20));
  };
  // This collection is live: its length grows as the page adds rows, so it need not be queried
  // again.
  const rows = document.getElementsByTagName('dl');
  const isCounted = ({ textContent }: Element) => !textContent.includes('Calculating...');
  location.hash = `#/novels/${novelId}/revisions`;
  await until(() => rows.length > 0);
  let longest = 0;
  // The clock starts once the first row exists, so the time spent loading the list does not count.
  let last = performance.now();
  // A busy page delays the next tick, and the gap between two ticks shows for how long. Ticks at
  // 100, 104 and 180 ms give a longest hold of 76 ms.
  const clock = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  });
  await until(() => rows.length >= count && [...rows].every(isCounted));
  clearInterval(clock);
  return longest;
}
