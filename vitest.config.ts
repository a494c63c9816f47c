import { lezer } from '@lezer/generator/rollup';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** They measure, or need more of the machine than one of several. */
const alone = ['test/program/long-novel.test.ts', 'test/settings.test.ts'];

/** The tests below `test` start the program and take longest, also in small files. Begun last, they would run alone. */
class ProgramFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isUnit = ({ moduleId, project }: TestSpecification) =>
      Number(moduleId.startsWith(`${project.config.root}/src/`));
    return (await super.sort(files)).sort((one, other) => isUnit(one) - isUnit(other));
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
    sequence: { sequencer: ProgramFirst },
    projects: [
      {
        extends: true,
        test: {
          name: 'together',
          include: ['src/**/*.test.{ts,tsx}', 'test/**/*.test.ts'],
          exclude: alone,
          // Most files start a browser, which takes processors of its own.
          maxWorkers: '50%',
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
