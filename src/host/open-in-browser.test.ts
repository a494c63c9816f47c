/*
 * Runs the openers against a shell script that stands in for the system's programs, in a temporary
 * folder at the front of PATH. The script records how many arguments it got and the first of them.
 * Programs start detached, so a test has to poll for that record after the call returns.
 */
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually } from '../../test/support/waiting';
import { showNotice } from './notice';
import { openInBrowser } from './open-in-browser';

let folder: string;
const openedAddress = () => readFileSync(join(folder, 'shown'), 'utf8');

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-outside-'));
  // The record is renamed into place once complete, so polling never reads half of it.
  const program = `#!/bin/sh\nprintf '%s\\n' "$#" "$1" > '${folder}/written' && mv '${folder}/written' '${folder}/shown'\n`;
  writeFileSync(join(folder, 'xdg-open'), program, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('an address is passed to the browser as a single argument', async () => {
  // Parsing encodes the space and the quotes but keeps `$(`, which no shell gets to expand.
  await openInBrowser('https://example.org/a?b=$(touch x)&c=";"', 'linux');
  await eventually(() => expect(openedAddress()).toBe('1\nhttps://example.org/a?b=$(touch%20x)&c=%22;%22\n'));
});

test('a mailto address opens the writer’s mail program', async () => {
  await openInBrowser('mailto:editor@example.org', 'linux');
  await vi.waitFor(() => expect(openedAddress()).toBe('1\nmailto:editor@example.org\n'));
});

test('a notice is shown by the first program that is installed', async () => {
  renameSync(join(folder, 'xdg-open'), join(folder, 'kdialog'));
  // The script needs `mv` from /bin; a `zenity` elsewhere on the old PATH would be tried before
  // `kdialog`.
  vi.stubEnv('PATH', [folder, '/bin'].join(delimiter));
  await showNotice('The file is damaged: "$(touch x)"', 'linux');
  // Four arguments: `--title`, its value, `--sorry` and the text.
  await eventually(() => expect(openedAddress()).toBe('4\n--title\n'));
});

test.each(['file:///etc/passwd', '--help', 'javascript:alert(1)', 'smb://host/share'])(
  'nothing opens %s',
  async (text) => {
    // `--help` does not parse as a URL; the others parse, but their protocols are refused.
    await expect(openInBrowser(text, 'linux')).rejects.toThrow('no address of the web');
    expect(existsSync(join(folder, 'shown'))).toBe(false);
  },
);
