import { vi } from 'vitest';

/** Waits for what a test expects, however busy the machine is. */
export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { timeout: 25_000 });
}
