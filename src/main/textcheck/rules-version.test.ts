/*
 * Reads the built scripts, so a build must have run before, and expects a version of 64
 * hexadecimal digits where the source has its own constant.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { rulesVersion } from './rules-version';

test('the build replaces the version of the rules, or no update would check the texts again', () => {
  const folder = 'dist/main/assets';
  const scripts = readdirSync(folder).filter((file) => file.endsWith('.js'));
  const built = scripts.map((file) => readFileSync(`${folder}/${file}`, 'utf8')).join('\n');
  expect(built).toMatch(/rulesVersion = "[0-9a-f]{64}"/);
  expect(built).not.toContain(rulesVersion);
});
