/*
 * Checks what the look of a page leaves for the next start: each call of the function from
 * `startAgain` builds a new `Backdrop` on the same temporary folder, so state passes between them
 * only through the saved file.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Backdrop } from './backdrop';

function startAgain() {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-backdrop-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return () => new Backdrop(folder);
}

test('the next start uses the background colour of the last page, and ignores invalid colours', () => {
  const start = startAgain();
  const last = start();
  last.remember({ color: 'rgb(250, 250, 251)', isSystemDark: false });
  last.remember({ color: '', isSystemDark: false });
  // `undefined` selects the default look, whose empty colour is refused like the one above.
  last.remember(undefined);
  expect(start().document).toContain('rgb(250, 250, 251)');
  expect(start().color).toEqual({ r: 250, g: 250, b: 251, a: 1 });
});

test('the browser is dark only after the writer has chosen the dark theme, until they choose the light one', () => {
  const start = startAgain();
  const [dark, light] = ['rgb(23, 23, 23)', 'rgb(250, 250, 251)'];
  expect(start().isDarkChosen).toBe(false);
  start().remember({ color: dark, isSystemDark: true });
  expect(start().isDarkChosen).toBe(false);
  // The parts add up to 69, below 384, and the system is light, so the darkness must be the
  // writer's choice.
  start().remember({ color: dark, isSystemDark: false });
  expect(start().isDarkChosen).toBe(true);
  start().remember({ color: dark, isSystemDark: true });
  expect(start().isDarkChosen).toBe(true);
  start().remember({ color: light, isSystemDark: true });
  expect(start().isDarkChosen).toBe(false);
});
