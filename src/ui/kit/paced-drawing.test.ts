/*
 * Runs the pacing on a fake clock. The drawing itself advances it by 100 ms, so the next pause is
 * 4 × 100 = 400 ms, which is not over after 300.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { PacedDrawing } from './paced-drawing';

test('the next drawing comes after a pause that is longer than the last one took', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let count = 0;
  const drawing = new PacedDrawing(() => {
    count++;
    vi.advanceTimersByTime(100);
  });
  drawing.soon();
  drawing.soon();
  vi.advanceTimersByTime(16);
  expect(count).toBe(1);
  drawing.soon();
  vi.advanceTimersByTime(300);
  expect(count).toBe(1);
  vi.advanceTimersByTime(100);
  expect(count).toBe(2);
});
