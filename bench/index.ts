/*
 * Runs the chosen benchmarks in turn, gathers their measurements in one list and prints them as a
 * single table at the end. The exit code tells whether a limit was exceeded. Two wrappers give the
 * plain times of the editor and the manuscript their names and limits.
 */
import { measureCreation } from './creation.bench';
import { measureMoving, measurePasting, measureTyping } from './editor.bench';
import { measureManuscript } from './manuscript.bench';
import { type Measurement, printMeasurements } from './measurements';
import { measurePast } from './past.bench';
import { measurePrompts } from './prompts.bench';
import { measureRevisions } from './revisions.bench';
import { measureStart } from './start.bench';
import { measureStory } from './story.bench';
import { measureTextChecks } from './textcheck.bench';
import { measureWindow } from './window.bench';

async function measureEditor(): Promise<Measurement[]> {
  const { editor, beside, bare, bareBeside } = await measureTyping(5_000);
  // Only these two sides are typed in here, so `book` has no samples for `beside` and
  // `bareBeside`.
  const book = await measureTyping(80_000, ['editor', 'bare']);
  const moving = await measureMoving(8_000);
  const pasting = await measurePasting();
  // Each limit is a multiple of its floor. With a floor of 4 ms and a limit of 1.5, 6 ms still
  // passes and 6.1 ms does not.
  return [
    { name: 'one key in a scene of 5,000 words', takes: editor, floor: bare, limit: 1.5 },
    { name: 'one key while a model writes in the same scene', takes: beside, floor: bareBeside, limit: 1.5 },
    { name: 'one key in a scene of 80,000 words', takes: book.editor, floor: book.bare, limit: 1.5 },
    {
      name: 'a chat puts the paragraphs of a scene of 8,000 words in another order',
      takes: moving.editor,
      floor: moving.bare,
      limit: 6,
    },
    {
      name: 'paste a novel of 4,000 paragraphs, and undo that',
      takes: pasting.editor,
      floor: pasting.bare,
      limit: 3,
    },
  ];
}

async function measureOpenNovel(): Promise<Measurement[]> {
  const { opening, key } = await measureManuscript();
  // Both pairs already hold `takes` and `floor`, so spreading them leaves only the name and limit
  // to add.
  return [
    { name: 'open the manuscript until its first scene takes a key', ...opening, limit: 2 },
    { name: 'one key in the manuscript with every scene alive', ...key, limit: 1.75 },
  ];
}

/**
 * The benchmarks. They run one after another. The first one measures memory and needs a fresh process.
 * `npm run bench -- start creation` runs only these two.
 */
const measures = {
  checks: measureTextChecks,
  story: measureStory,
  past: measurePast,
  prompts: measurePrompts,
  start: measureStart,
  window: measureWindow,
  editor: measureEditor,
  manuscript: measureOpenNovel,
  creation: measureCreation,
  revisions: measureRevisions,
};
/**
 * The names are keys of `measures`. Their order has no effect: `creation start` still runs `start`
 * first.
 */
const chosen = process.argv.slice(2);
const measurements: Measurement[] = [];
// Libraries and the program print messages, which would appear between the lines of the table.
const { log } = console;
console.log = () => {};
// The `await` keeps two benchmarks from running at once and competing for the processor.
for (const [name, measure] of Object.entries(measures))
  if (!chosen.length || chosen.includes(name)) measurements.push(...(await measure()));
// The table is printed through `console.log` too, so this must come before the next line.
console.log = log;
process.exit(printMeasurements(measurements).length ? 1 : 0);
