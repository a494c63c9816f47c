import { vi } from 'vitest';

/** In milliseconds. Longer than a test ever needs, and shorter than it may take. */
export const patience = 60_000;

/** Waits for what a test expects, however busy the machine is. */
export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { timeout: patience });
}
