/*
 * Reads the built page in `dist/page`, so a build must come first, and searches the scripts that
 * `index.html` names for the editors' libraries.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const read = (path: string) => readFileSync(join(import.meta.dirname, '../dist/page', path), 'utf8');

test('the first screen does not load the libraries of the editors', () => {
  const scripts = [...read('index.html').matchAll(/assets\/[^"]*\.js/g)].map(([path]) => path);
  const heavy = scripts.filter((script) => /prosemirror|tiptap/.test(read(script)));
  // Without this, finding no scripts would pass.
  expect(scripts.length).toBeGreaterThan(5);
  expect(heavy).toEqual([]);
});
