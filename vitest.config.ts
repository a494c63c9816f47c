import { lezer } from '@lezer/generator/rollup';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [lezer()],
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'test/**/*.test.ts'],
    // Most files start a browser, which takes processors of its own.
    maxWorkers: '50%',
    // A busy machine is slow, not wrong.
    testTimeout: 90_000,
    hookTimeout: 120_000,
    // One test in thousands meets a browser in a bad moment. The report marks it "retry x1": look why.
    retry: 1,
  },
});
