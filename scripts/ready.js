import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { hasPackages, isBuilt, programFolder } from './build-state.js';

/** Installs the packages, builds the program and finds a browser, as far as necessary. */

function run(command, ...args) {
  console.log(`> ${[command, ...args].join(' ')}`);
  execFileSync(command, args, {
    cwd: programFolder,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    env: { ...process.env, ...localHeaders() },
  });
}

/** Environment variables for compiling packages with the headers of this Node, instead of downloading them. */
function localHeaders() {
  const nodeFolder = dirname(dirname(process.execPath));
  return existsSync(join(nodeFolder, 'include', 'node', 'node.h')) ? { npm_config_nodedir: nodeFolder } : {};
}

// A current build proves that the packages were installed. Checking each of them would delay the start.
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
  try {
    run('apt-get', 'update', '-qq');
    run('apt-get', 'install', '-y', '-qq', '--no-install-recommends', 'chromium');
  } catch {
    // The machine may be offline. The message below then tells how to install a browser.
  }
}
if (!findBrowser()) {
  console.error(howToInstallBrowser());
  process.exit(1);
}
