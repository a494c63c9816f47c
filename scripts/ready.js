import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { hasPackages, isBuilt, programFolder } from './ground.js';

/** Brings up to date what the program stands on: its packages, its build and a browser. */

function run(command, ...args) {
  console.log(`> ${[command, ...args].join(' ')}`);
  execFileSync(command, args, {
    cwd: programFolder,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    env: { ...process.env, ...ownHeaders() },
  });
}

/** A package that is compiled here takes the headers that came with this Node instead of fetching them. */
function ownHeaders() {
  const place = dirname(dirname(process.execPath));
  return existsSync(join(place, 'include', 'node', 'node.h')) ? { npm_config_nodedir: place } : {};
}

// What was built since the packages came needs no look at each of them: the writer waits.
const isReady = isBuilt();
if (!isReady && !hasPackages()) {
  console.log(
    'Fetching packages and building the database driver. This happens once and takes a minute or two.',
  );
  run('npm', 'ci', '--no-audit', '--no-fund');
}
if (!isReady) run(process.execPath, join('scripts', 'build.js'));

const { findBrowser, howToInstallBrowser } = await import(
  pathToFileURL(join(programFolder, 'dist', 'main', 'browser.js'))
);

function mayInstall() {
  const isNamed = Boolean(process.env.TAMBERLYN_BROWSER?.trim());
  return !isNamed && process.platform === 'linux' && process.getuid() === 0 && findsAptGet();
}

function findsAptGet() {
  try {
    execFileSync('apt-get', ['--version'], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

if (!findBrowser() && mayInstall()) {
  run('apt-get', 'update', '-qq');
  run('apt-get', 'install', '-y', '-qq', '--no-install-recommends', 'chromium');
}
if (!findBrowser()) {
  console.error(howToInstallBrowser());
  process.exit(1);
}
