import { lezer } from '@lezer/generator/rollup';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** Tests that measure times, and would disturb each other. */
const alone = ['test/program/long-novel.test.ts'];

/** The folders of the tests, from those that take longest to the quickest. */
const folders = ['test/walks/', 'test/', 'src/main/story/undo/', 'src/main/app/', 'src/'];

/**
 * Begins with the files that take longest, since a long one that begins last would run alone. In a new clone no times
 * are known, and the size of a file says little: a random walk is a short file that takes long.
 */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const rank = ({ moduleId, project }: TestSpecification) =>
      folders.findIndex((folder) => moduleId.startsWith(`${project.config.root}/${folder}`));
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
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        extends: true,
        test: {
          name: 'together',
          include: ['src/**/*.test.{ts,tsx}', 'test/**/*.test.ts'],
          exclude: alone,
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: { name: 'alone', include: alone, fileParallelism: false, sequence: { groupOrder: 2 } },
      },
    ],
  },
});
