import { lezer } from '@lezer/generator/rollup';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [lezer()],
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'test/**/*.test.ts'],
    // A busy machine is slow, not wrong.
    // Most files start a browser, which takes processors of its own.
    maxWorkers: '50%',
    testTimeout: 90_000,
    hookTimeout: 120_000,
  },
});
