/*
 * Covers the update path from the release feed to the replaced program folder. Version comparison
 * and feed parsing are checked on plain values, while the download tests run `Updates` with a real
 * `Updater` against a local HTTP server, and two tests call `installRelease` directly on a
 * temporary folder. The server reads `feed`, `archive` and `signer` anew at each request, so a
 * test changes what is served by assigning them, and `beforeEach` sets them back to a valid
 * release 1.1. Status changes arrive asynchronously, which is why the tests wait for a phase
 * before they check anything else.
 */
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import files from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { compareVersions, parseReleaseInfo, Updater } from '#host';
import type { UpdateStatus } from '#shared/records/windows';
import { installRelease } from '../../host/install-release';
import { zip } from '../story/export/zip';
import { Updates } from './updates';

// Parts compare as numbers, so 1.10 is above 1.9, and a missing part counts as zero. A suffix such
// as `-beta` is ignored, but a leading `v` is not understood: v2.0 ranks below 1.0.
test.each([
  ['1.10', '1.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.3-beta', '1.2.3', 0],
  ['v2.0', '1.0', -1],
] as const)('version %s against %s', (a, b, expected) => expect(compareVersions(a, b)).toBe(expected));

test('the newest release is offered with the notes of all releases since the installed one', () => {
  // The list is unsorted and names 1.3 twice, nested in `updateTo` and flat. The later entry
  // supplies the URL, while the notes of the earlier one are kept and trimmed. With 1.1 installed,
  // 1.0 is left out, and the notes of 1.2 and 1.3 are joined from old to new.
  const releases = [
    { version: '1.3', updateTo: { version: '1.3', notes: ' Third. ', url: 'first' } },
    { version: '1.0', notes: 'Old.' },
    { version: '1.2', notes: 'Second.' },
    { version: '1.3', url: 'last' },
  ];
  expect(parseReleaseInfo({ releases }, '1.1')).toMatchObject({
    version: '1.3',
    url: 'last',
    combinedNotes: 'v1.2\nSecond.\n\nv1.3\nThird.',
  });
  // Without any versions to compare, the first entry wins.
  expect(parseReleaseInfo({ releases: [{ name: 'one' }, { name: 'two' }] }, '1.1')?.name).toBe('one');
  // A feed may also be one release without a list. Its `name` then serves as the version.
  expect(parseReleaseInfo({ url: 'u', name: '1.4', notes: 'New.' }, '1.1')).toMatchObject({
    version: '1.4',
    combinedNotes: 'New.',
  });
  expect(parseReleaseInfo(['1.4'], '1.1')).toBeNull();
});

/**
 * One key pair serves the whole run. The updater gets the public half as base64 of its DER form,
 * and the server signs with the private half.
 */
const makers = generateKeyPairSync('ed25519');
const releaseKey = makers.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');

/**
 * The key that the server signs with. A test that replaces it makes the next signature fail
 * against `releaseKey`.
 */
let signer: KeyObject;
let folder: string;
let server: Server;
/**
 * Typed as unknown, because some tests serve a feed that is no release at all.
 */
let feed: unknown;
let archive: Buffer;
let baseUrl: string;

/**
 * Packs a small program. The text of `main.js` shows which release is in place, and `part.js`
 * carries the version for the test that really starts the program.
 */
const release = (version: string, main: string) =>
  zip([
    { name: 'package.json', content: Buffer.from(JSON.stringify({ version, type: 'module' })) },
    { name: 'dist/main/main.js', content: Buffer.from(main) },
    { name: 'dist/main/part.js', content: Buffer.from(`export const part = '${version}';`) },
  ]);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-updates-'));
  feed = { url: 'next.zip', version: '1.1', notes: 'Better.' };
  signer = makers.privateKey;
  archive = await release('1.1', 'the next release');
  // The signature is computed per request over the current `archive`, so a test may swap the
  // archive without signing it itself.
  server = createServer((request, response) => {
    if (request.url?.endsWith('/darwin/arm64/RELEASES.json')) response.end(JSON.stringify(feed));
    else if (request.url?.endsWith('/darwin/arm64/next.zip')) response.end(archive);
    else if (request.url?.endsWith('/darwin/arm64/next.zip.sig')) response.end(sign(null, archive, signer));
    else response.writeHead(404).end();
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens. The base
  // URL is therefore built afterwards.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases`;
});
afterEach(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Lays out an installed release 1.0 and connects `Updates` to a real `Updater`. A default applies
 * only to undefined, so passing null really means no feed or no key.
 */
function build(platform = 'darwin', base: string | null = baseUrl, key: string | null = releaseKey) {
  const programFolder = join(folder, 'program');
  mkdirSync(join(programFolder, 'dist/main'), { recursive: true });
  writeFileSync(join(programFolder, 'dist/main/main.js'), 'this release');
  const updater = new Updater({
    programFolder,
    downloadFolder: join(folder, 'updates'),
    version: '1.0',
    releaseKey: key,
  });
  const statuses: UpdateStatus[] = [];
  const updates = new Updates({
    baseUrl: base,
    platform,
    arch: 'arm64',
    version: '1.0',
    isScripted: false,
    updater,
    // Each change replaces the status object, so the collected ones remain as they were when they
    // were sent.
    broadcast: (_event, status) => void statuses.push(status as UpdateStatus),
    quitAndInstall: vi.fn(),
  });
  const reaches = (phase: string) => vi.waitFor(() => expect(updates.status.phase).toBe(phase));
  const program = () => readFileSync(join(programFolder, 'dist/main/main.js'), 'utf8');
  return { updates, updater, statuses, reaches, program };
}

test('a new release is announced, downloaded on request and installed', async () => {
  // Only `setInterval` is faked, and before the updates are configured, because the timer for
  // checks is created there. Network and file work go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const { updates, updater, statuses, reaches, program } = build();
  updates.triggerAutoUpdate('startup');
  await reaches('available');
  expect(updates.status).toMatchObject({ latestVersion: '1.1', notes: 'Better.' });

  expect(updates.download()).toEqual({ success: true });
  await reaches('downloaded');
  expect(statuses.some(({ progress }) => progress?.transferred === archive.length)).toBe(true);

  const fetches = vi.spyOn(updates, 'fetchReleaseInfo');
  // The first round serves the same release again, the second a string that holds none. Neither
  // may take back the offer to install what is already downloaded.
  for (const [index, response] of [feed, 'nothing, as if there were no network'].entries()) {
    feed = response;
    // Exactly one check interval, so each round starts one check, whose answer is awaited next.
    vi.advanceTimersByTime(600_000);
    await fetches.mock.results[index]?.value;
    expect(updates.status.phase).toBe('downloaded');
  }
  vi.useRealTimers();

  await updater.install();
  expect(program()).toBe('the next release');
  updates.stop();
});

test('an invalid package does not change the program', async () => {
  // The signature is valid and the version is newer, so the download succeeds. The program files
  // are missing, which only the installation notices.
  archive = await zip([{ name: 'package.json', content: Buffer.from('{"version":"1.1"}') }]);
  const { updates, updater, reaches, program } = build();
  updates.download();
  await reaches('downloaded');
  await expect(updater.install()).rejects.toThrow();
  expect(program()).toBe('this release');
  // The refused installation must leave no files of its own in the program folder either.
  expect(readdirSync(join(folder, 'program'))).toEqual(['dist']);
  updates.stop();
});

// The feed still announces 1.1, but the version inside the signed package decides. An equal
// version is refused like an older one, so an old signed release cannot be passed off as new.
test.each(['0.9', '1.0'])(
  'a signed release %s is rejected even if the feed calls it newer',
  async (version) => {
    archive = await release(version, 'an older release');
    const { updates, updater, reaches } = build();
    updates.download();
    await reaches('error');
    expect(updates.status.error).toContain('no newer than this program');
    await expect(updater.install()).rejects.toThrow('No update');
    updates.stop();
  },
);

// Starts the program in a child process before and after each wrapped file operation of the
// installation. A start that fails throws, so no step may leave a folder that cannot run.
test('the program starts after an installation that was interrupted at any point', async () => {
  const programFolder = join(folder, 'program');
  // Both releases share this text. It prints the version of the `part.js` beside it, so the output
  // tells which release is in place.
  const main = `import { part } from './part.js';\nconsole.log(part);`;
  for (const [name, content] of [
    ['package.json', '{"version":"1.0","type":"module"}'],
    ['dist/main/main.js', main],
    ['dist/main/part.js', `export const part = '1.0';`],
    ['dist/main/old.js', ''],
    ['resources/old.txt', ''],
  ] as const) {
    mkdirSync(dirname(join(programFolder, name)), { recursive: true });
    writeFileSync(join(programFolder, name), content);
  }
  writeFileSync(join(folder, 'next.zip'), await release('1.1', main));
  const starts = () =>
    execFileSync(process.execPath, [join(programFolder, 'dist/main/main.js')])
      .toString()
      .trim();

  const startResults = [starts()];
  const steps = ['copyFile', 'cp', 'rename', 'rm', 'writeFile'] as const;
  for (const step of steps) {
    const real = files[step] as (...args: unknown[]) => Promise<unknown>;
    vi.spyOn(files, step).mockImplementation((async (...args: unknown[]) => {
      startResults.push(starts());
      await real(...args);
      startResults.push(starts());
    }) as never);
  }
  // The spies replace properties of the default export. Named imports of built-in modules see them
  // only after this call, and see the real functions again only after the second one below.
  syncBuiltinESMExports();
  await installRelease(join(folder, 'next.zip'), programFolder);
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  // Guards against spies that were never reached. The first start gives one result and each
  // completed call two more, so passing 15 takes at least eight calls.
  expect(startResults.length).toBeGreaterThan(15);
  // The change happens once: some starts give 1.0, all later ones 1.1, with no return to the old
  // release.
  expect(startResults.join(' ')).toMatch(/^(1\.0 )+(1\.1 ?)+$/);
  // `old.js` and `resources` are not in the new package, so they must be gone.
  expect(readdirSync(programFolder).sort()).toEqual(['dist', 'package.json']);
  expect(readdirSync(join(programFolder, 'dist/main')).sort()).toEqual(['main.js', 'part.js']);
  expect(readFileSync(join(programFolder, 'dist/main/main.js'), 'utf8')).toBe(main);
});

test('an installed release is not built again when the program starts', async () => {
  const names = ['dist/.built', 'dist/main/main.js', 'package-lock.json', 'node_modules/.package-lock.json'];
  for (let file = 0; file < 200; file += 1) names.push(`resources/prompt-library/${file}`, `src/${file}`);
  // The real script is packed, read relative to the working directory, so the tests must run from
  // the project's root. The other files just contain their own names.
  const ground = { name: 'scripts/build-state.js', content: readFileSync('scripts/build-state.js') };
  const others = [...names, 'scripts/build-config.js'].map((name) => ({ name, content: Buffer.from(name) }));
  writeFileSync(join(folder, 'next.zip'), await zip([ground, ...others]));
  const programFolder = join(folder, 'program');
  await installRelease(join(folder, 'next.zip'), programFolder);
  // Imports the installed copy, whose path is known only at run time.
  const { isBuilt } = await import(/* @vite-ignore */ join(programFolder, 'scripts/build-state.js'));
  expect(isBuilt()).toBe(true);
});

test.each([
  ['with a foreign signature', releaseKey],
  ['for a program without a key', null],
])('a release %s is rejected, even if a valid one was downloaded before', async (_, key) => {
  const { updates, updater, reaches, program } = build('darwin', baseUrl, key);
  // Without a key no download could succeed, so only the other case first gets a valid one.
  if (key) {
    updates.download();
    await reaches('downloaded');
  }
  signer = generateKeyPairSync('ed25519').privateKey;
  updates.download();
  await reaches('error');
  expect(updates.status.error).toContain('not signed');
  // The failed download also withdraws the valid one before it: nothing is left to install.
  await expect(updater.install()).rejects.toThrow('No update');
  expect(program()).toBe('this release');
  updates.stop();
});

// A release equal to the installed one is still reported as the latest version, whereas a feed
// without a release leaves it null. Neither is an error.
test.each([
  ['nothing newer', { url: 'next.zip', version: '1.0' }, 'not-available', '1.0'],
  ['a feed that makes no sense', 'hello', 'not-available', null],
])('%s', async (_, content, phase, latestVersion) => {
  feed = content;
  const { updates, reaches } = build();
  updates.triggerAutoUpdate('startup');
  await reaches(phase);
  expect(updates.status).toMatchObject({ latestVersion, error: null });
  updates.stop();
});

test('a package that cannot be fetched is an error, which `cancel` clears', async () => {
  feed = { url: 'missing.zip', version: '1.1' };
  const { updates, reaches } = build();
  updates.download();
  await reaches('error');
  expect(updates.status.error).toBe('The update server answered 404.');
  // `cancel` passes no error itself. The old one disappears because the phase changes from `error`
  // to `available`.
  updates.cancel();
  expect(updates.status).toMatchObject({ phase: 'available', error: null });
  updates.stop();
});

// Linux is refused despite its feed, and darwin for lack of one. The automatic start stays silent
// in both cases, and only a requested download reports the error.
test.each([
  ['linux', 'http://127.0.0.1/'],
  ['darwin', null],
])('without automatic updates a download says so: %s, %s', (platform, base) => {
  const { updates } = build(platform, base);
  const error = 'Auto-update is not configured.';
  updates.triggerAutoUpdate('startup');
  expect(updates.status.phase).toBe('idle');
  expect(updates.download()).toEqual({ success: false, error });
  expect(updates.status).toMatchObject({ phase: 'error', error });
});
