/*
 * Measures how fast texts are checked, how much memory that takes and how clean the results are.
 * One part sends generated scenes and the prose chapters straight to a pool with a single worker.
 * The other stores a novel of 150 scenes in a test database and rechecks it through the service,
 * which passes its texts to a pool of default size. Both draw on the same prose and list of names,
 * and both return measurements with limits.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { novelPreferencesTable } from '../src/main/storage/schema';
import { IgnoredGrammarOccurrencesModel } from '../src/main/story/ignored-grammar';
import { TextCheckWorkerPool } from '../src/main/textcheck/pool';
import type { TextCheckRunInput } from '../src/main/textcheck/runner';
import { SpellcheckService } from '../src/main/textcheck/spellcheck-service';
import { defaultSpellcheckSettings } from '../src/shared/records/textcheck';
import { buildRuleConfig } from '../src/shared/textcheck/rule-config';
import { createTestDatabase } from '../test/support/database';
import { insertSmallNovel } from '../test/support/small-novel';
import type { Measurement } from './measurements';
import { besideNovelCopy } from './novel-copy';
import { processorTimeOf } from './times';

const WORDS_PER_SCENE = 2000;
const SCENES = 150;
const TYPOS = 'teh recieve definately tommorow wich dissapointed couldnt wierd seperate realy'.split(' ');

const proseFolder = join(import.meta.dirname, 'prose');
const read = (file: string) => readFileSync(join(proseFolder, file), 'utf8').trim();
const names = read('names.txt').split('\n');
/** The texts have British spelling, except the third. */
const chapters = readdirSync(proseFolder)
  .filter((file) => file !== 'names.txt')
  .map((file) => ({ text: read(file), locale: file.startsWith('3') ? 'en-US' : 'en-GB' }));
/**
 * Split at single spaces, this text keeps its line breaks inside the pieces, so the scenes made
 * from it still have paragraphs.
 */
const prose = chapters.map(({ text }) => text).join('\n\n');

/** Writes a different scene for each number. */
function writeScene(number: number): string {
  const words = prose.split(' ');
  // Each number moves the start by 97 words, and the remainder wraps it around the end of the
  // prose: with 5,000 words, scene 60 starts at word 820.
  const start = (number * 97) % words.length;
  const scene = [...words.slice(start), ...words, ...words].slice(0, WORDS_PER_SCENE);
  // The ten typos replace words at 5, 195 and so on up to 1715, so they all lie within the 2,000
  // words. A longer list or a shorter scene must keep the last position inside.
  for (const [index, typo] of TYPOS.entries()) scene[index * 190 + 5] = typo;
  return scene.join(' ');
}

export async function measureTextChecks(): Promise<Measurement[]> {
  // The parts run one after the other, because memory and processor time are read for the whole
  // process and would otherwise include the other part's work.
  return [...(await measureWorker()), ...(await measureNovel())];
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

async function measureWorker(): Promise<Measurement[]> {
  const before = process.memoryUsage.rss();
  const pool = new TextCheckWorkerPool({ workerPath: TextCheckWorkerPool.defaultWorkerPath(), size: 1 });
  try {
    const check = (scene: number) => pool.runTextCheck(toInput(writeScene(scene), 'en-US'));
    // The first scenes are slower, because the worker has just started.
    for (let scene = 0; scene < 15; scene += 1) await check(scene);
    // Read after the 15 warm-up scenes, so that what the worker loads for its first checks is
    // included.
    const megabytes = (process.memoryUsage.rss() - before) / 1e6;
    let found = 0;
    for (const { text, locale } of chapters) {
      const { words, grammarFindings } = await pool.runTextCheck(toInput(text, locale));
      // An unknown word counts once per chapter, however often it occurs there, while every
      // grammar finding counts.
      found += Object.keys(words).length + grammarFindings.length;
    }
    const checking = await besideNovelCopy(10, check, processorTimeOf);
    // For example, 3 findings in 6,000 words give 0.5.
    const falseFindings = (found * 1000) / prose.split(/\s+/).length;
    return [
      { name: 'check a scene of 2,000 words', ...checking, limit: 3.5 },
      { name: 'memory of a worker that checks texts', takes: megabytes, limit: 200, unit: 'MB' },
      { name: 'false findings in 1,000 words of clean prose', takes: falseFindings, limit: 1, unit: '' },
    ];
  } finally {
    pool.dispose();
  }
}

async function measureNovel(): Promise<Measurement[]> {
  const { db, sqlite } = createTestDatabase();
  const scenes = Array.from({ length: SCENES }, (_, number) => [`scene-${number}`, writeScene(number)]);
  insertSmallNovel(db, Object.fromEntries(scenes));
  // The names are custom words here too, so that they are not reported as misspelled.
  const spellcheckSettings = JSON.stringify({ grammarCheckEnabled: true, customWords: names });
  db.insert(novelPreferencesTable).values({ novelId: 'novel', spellcheckSettings }).run();
  const pool = new TextCheckWorkerPool({ workerPath: TextCheckWorkerPool.defaultWorkerPath() });
  const service = new SpellcheckService(db, new IgnoredGrammarOccurrencesModel(db), {
    runTextCheck: (input) => pool.runTextCheck(input),
  });
  const workers = pool.size;
  await service.warmup();
  try {
    const hold = await besideNovelCopy(3, () => service.recheckNovel('novel'));
    return [
      { name: 'check the whole novel: longest hold of the main loop', ...hold, limit: 2 },
      { name: 'workers that check texts', takes: workers, limit: 4, unit: '' },
    ];
  } finally {
    pool.dispose();
    sqlite.close();
  }
}
