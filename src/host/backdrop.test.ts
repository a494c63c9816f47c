import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Backdrop } from './backdrop';

test('the next start uses the background colour of the last page, and ignores invalid colours', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-backdrop-'));
  const last = new Backdrop(folder);
  last.remember('rgb(250, 250, 251)');
  last.remember('');
  const next = new Backdrop(folder);
  expect(next.document).toContain('rgb(250, 250, 251)');
  expect(next.color).toEqual({ r: 250, g: 250, b: 251, a: 1 });
  expect(next.isDark).toBe(false);
  next.remember('rgb(23, 23, 23)');
  expect(new Backdrop(folder).isDark).toBe(true);
  rmSync(folder, { recursive: true });
});
