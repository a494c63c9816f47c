import { availableParallelism } from 'node:os';
import { lezer } from '@lezer/generator/rollup';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** The places of the tests, from those that take longest to the quickest. */
const places = [
  'test/walks/',
  'test/every-',
  'test/program/',
  'test/',
  'src/ui/editor/',
  'src/main/story/undo/',
  'src/',
];

/**
 * Begins with the files that take longest, since a long one that begins last would run alone. In a new clone no times
 * are known, and the size of a file says little: a random walk is a short file that takes long.
 */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const rank = ({ moduleId, project }: TestSpecification) =>
      places.findIndex((place) => moduleId.startsWith(`${project.config.root}/${place}`));
    return (await super.sort(files)).sort((one, other) => rank(one) - rank(other));
  }
}

export default defineConfig({
  plugins: [lezer()],
  test: {
    // A busy machine is slow, not wrong.
    testTimeout: 90_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    // What the program logs is shown with the test that fails.
    silent: 'passed-only',
    // Such output may still be on its way when a test file ends.
    onUnhandledError: ({ message }) => !message.includes('"onUserConsoleLog" was pending'),
    sequence: { sequencer: LongestFirst },
    include: ['{src,test}/**/*.test.{ts,tsx}'],
    // The files share a few processes, since importing the program takes longer than most of them.
    isolate: false,
    // Tests often wait for a page, so one process more than there are processors keeps those busy.
    maxWorkers: availableParallelism() + 1,
    // Keeps the transformed modules for the next run. At its start, all processes would wait for them. Vitest leaves out
    // modules with "import.meta.glob(", since the files that these find may change. It does not recognise
    // "import.meta.glob<Type>(".
    experimental: { fsModuleCache: true },
  },
});
