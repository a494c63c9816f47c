import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { novelPreferencesTable } from '../src/main/storage/schema';
import { TextCheckWorkerPool } from '../src/main/textcheck/pool';
import type { TextCheckRunInput } from '../src/main/textcheck/runner';
import { SpellcheckService } from '../src/main/textcheck/spellcheck-service';
import { defaultSpellcheckSettings } from '../src/shared/records/textcheck';
import { buildRuleConfig } from '../src/shared/textcheck/rule-config';
import { createTestDatabase } from '../test/support/database';
import { insertSmallNovel } from '../test/support/small-novel';

const WORDS_PER_SCENE = 2000;
const SCENES = 150;
const SLIPS = 'teh recieve definately tommorow wich dissapointed couldnt wierd seperate realy'.split(' ');

export interface TextCheckMeasures {
  /** From the request to the answer, for a scene of 2,000 words with ten misspellings, once the worker is warm. */
  sceneMilliseconds: number;
  workerMegabytes: number;
  workers: number;
  /** The longest that anything else had to wait while a novel of 300,000 words was checked. */
  longestWaitMilliseconds: number;
  novelSeconds: number;
  /** On clean chapters, with all default rules and the names of their codex. */
  falseFindingsPerThousandWords: number;
}

export const textCheckGoals: Partial<TextCheckMeasures> = {
  sceneMilliseconds: 100,
  workerMegabytes: 200,
  workers: 4,
  longestWaitMilliseconds: 50,
  falseFindingsPerThousandWords: 2,
};

const proseFolder = join(import.meta.dirname, 'prose');
const read = (file: string) => readFileSync(join(proseFolder, file), 'utf8').trim();
const names = read('names.txt').split('\n');
const chapters = readdirSync(proseFolder)
  .filter((file) => file !== 'names.txt')
  .map((file) => ({ text: read(file), locale: file.startsWith('3') ? 'en-US' : 'en-GB' }));
const prose = chapters.map(({ text }) => text).join('\n\n');

/** A scene of its own for every number: no two share their text. */
function writeScene(number: number): string {
  const words = prose.split(' ');
  const start = (number * 97) % words.length;
  const scene = [...words.slice(start), ...words, ...words].slice(0, WORDS_PER_SCENE);
  for (const [index, slip] of SLIPS.entries()) scene[index * 190 + 5] = slip;
  return scene.join(' ');
}

export async function measureTextChecks(): Promise<TextCheckMeasures> {
  const measures = { ...(await measureWorker()), ...(await measureNovel()) };
  for (const [name, value] of Object.entries(measures)) {
    const goal = textCheckGoals[name as keyof TextCheckMeasures];
    console.log(`text checks, ${name}: ${value.toFixed(1)}${goal === undefined ? '' : ` (goal ${goal})`}`);
  }
  return measures;
}

function toInput(text: string, locale: string): TextCheckRunInput {
  const settings = defaultSpellcheckSettings([locale]);
  return {
    text,
    locale,
    level: 'picky',
    additionalWords: names,
    useAdditionalWordsForSuggestions: true,
    deriveEnglishPossessivesFromAdditionalWords: true,
    ...buildRuleConfig(settings, 'default', locale),
  };
}

async function measureWorker() {
  const before = process.memoryUsage.rss();
  const pool = new TextCheckWorkerPool({ workerPath: TextCheckWorkerPool.defaultWorkerPath(), size: 1 });
  try {
    const times: number[] = [];
    for (let number = 0; number < 15; number++) {
      const input = toInput(writeScene(number), 'en-US');
      const start = performance.now();
      await pool.runTextCheck(input);
      // The first scenes warm the worker up.
      if (number >= 5) times.push(performance.now() - start);
    }
    const workerMegabytes = (process.memoryUsage.rss() - before) / 1e6;
    let found = 0;
    for (const { text, locale } of chapters) {
      const { words, grammarFindings } = await pool.runTextCheck(toInput(text, locale));
      found += Object.keys(words).length + grammarFindings.length;
    }
    const falseFindingsPerThousandWords = (found * 1000) / prose.split(/\s+/).length;
    return { sceneMilliseconds: Math.max(...times), workerMegabytes, falseFindingsPerThousandWords };
  } finally {
    pool.dispose();
  }
}

async function measureNovel() {
  const { db, sqlite } = createTestDatabase();
  const scenes = Array.from({ length: SCENES }, (_, number) => [`scene-${number}`, writeScene(number)]);
  insertSmallNovel(db, Object.fromEntries(scenes));
  const spellcheckSettings = JSON.stringify({ grammarCheckEnabled: true, customWords: names });
  db.insert(novelPreferencesTable).values({ novelId: 'novel', spellcheckSettings }).run();
  const pool = new TextCheckWorkerPool({ workerPath: TextCheckWorkerPool.defaultWorkerPath() });
  const service = new SpellcheckService(db, undefined, { runTextCheck: (input) => pool.runTextCheck(input) });
  const workers = pool.size;
  await service.warmup();

  let longestWaitMilliseconds = 0;
  let last = performance.now();
  const clock = setInterval(() => {
    const now = performance.now();
    longestWaitMilliseconds = Math.max(longestWaitMilliseconds, now - last - 1);
    last = now;
  }, 1);
  const start = performance.now();
  try {
    await service.recheckNovel('novel');
    return { workers, longestWaitMilliseconds, novelSeconds: (performance.now() - start) / 1000 };
  } finally {
    clearInterval(clock);
    pool.dispose();
    sqlite.close();
  }
}
