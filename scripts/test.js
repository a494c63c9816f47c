import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { programFolder } from './build-state.js';

/**
 * Runs the tests. Some wait for a page, and the machine may be busy with something else. So files that have failed run once
 * more, few at a time, and are named at the end.
 */

const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-tests-'));
const report = join(folder, 'report.json');

function passes(...options) {
  const vitest = join(programFolder, 'node_modules', 'vitest', 'vitest.mjs');
  return spawnSync(process.execPath, [vitest, 'run', ...options], { stdio: 'inherit' }).status === 0;
}

function readFailedFiles() {
  if (!existsSync(report)) return [];
  const { testResults } = JSON.parse(readFileSync(report, 'utf8'));
  return testResults.filter(({ status }) => status === 'failed').map(({ name }) => name);
}

const chosen = process.argv.slice(2);
if (!chosen.length)
  console.log(
    '\nAll tests take ten to fifteen minutes on eight processors. "npm test -- test/lore" runs some of them.',
  );
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
if (!passes(...reporters, ...chosen)) {
  const failed = readFailedFiles();
  // Without a failed file, something else has gone wrong, which a second run would hide.
  const isWellNow = failed.length > 0 && passes('--maxWorkers=25%', ...failed);
  if (isWellNow)
    console.log(`Passed only when tried once more, with little else running:\n${failed.join('\n')}`);
  else process.exitCode = 1;
}
rmSync(folder, { recursive: true, force: true });
