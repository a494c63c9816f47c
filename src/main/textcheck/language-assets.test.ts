/*
 * Runs the language asset service against a feed from the test support, with a temporary folder as
 * the place of installation. The feed is shared by the tests, so its files are put back after each
 * one, while the folder is new each time. Most tests create a service, spoil the feed or the
 * folder, and then compare the error, the reported phases and the files on the disk with what they
 * expect.
 */
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import files from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { createTool } from '#ruleproof';
import type { LanguageAssetInstallStatus, LanguageAssetLanguage } from '#shared/records/textcheck';
import { startLanguageFeed } from '../../../test/support/language-feed';
import { eventually } from '../../../test/support/waiting';
import { zip } from '../story/export/zip';
import { LanguageAssetService } from './language-assets';
import { LanguageFeed } from './language-feed';

let feed: Awaited<ReturnType<typeof startLanguageFeed>>;
let published: Map<string, Buffer>;
let root: string;
beforeAll(async () => {
  feed = await startLanguageFeed();
  // The copy keeps the first files, because tests replace or delete entries in the map of the feed
  // itself.
  published = new Map(feed.files);
});
afterAll(() => feed.stop());
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'language-assets-'));
  // The service is given no folder by `start`. This variable leads it to the temporary one, so it
  // must be set before a service is used.
  vi.stubEnv('TAMBERLYN_TEXT_CHECK_ASSET_ROOT', root);
  vi.stubEnv('TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
  feed.interrupted.clear();
  for (const [path, file] of published) feed.files.set(path, file);
});

/**
 * The defaults let an install succeed, with 1024 ** 4 bytes (1 TiB) free. A test passes `free` for
 * a fixed amount, or `freeBytes` if the amount depends on the state of the disk.
 */
function start({
  baseUrl = feed.baseUrl as string | null,
  silence = 30_000,
  free = 1024 ** 4,
  freeBytes = async () => free,
  closeFiles = () => {},
} = {}) {
  const statuses: LanguageAssetInstallStatus[] = [];
  const service = new LanguageAssetService({
    feed: new LanguageFeed(baseUrl, silence),
    onStatus: (status) => statuses.push(status),
    releaseFiles: async () => closeFiles(),
    freeBytes,
  });
  // A phase can be reported many times while it progresses, so equal neighbours are merged:
  // downloading, downloading, verifying becomes downloading, verifying. A phase that comes back
  // later is kept.
  const phases = () => statuses.map(({ phase }) => phase).filter((phase, at, all) => phase !== all[at - 1]);
  return { service, statuses, phases };
}

/** The names and contents of all files in the folder. */
const stored = () =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), 'latin1')]),
  );

it('installs data that the engine can use, and does not download it again', async () => {
  const { service, statuses, phases } = start();
  const plan = await service.prepareInstall('uk');
  expect(plan).toMatchObject({ requiresDownload: true, canInstall: true, state: 'not_installed' });
  // The space has to suffice for the archives and the extracted files together.
  expect(plan.requiredFreeBytes).toBe(plan.downloadSizeBytes! + plan.expectedInstalledSizeBytes!);
  await Promise.all([service.ensureInstalled('uk'), service.ensureInstalled('uk')]);
  // Ukrainian has two files, and each passes through these three phases. Validation follows once,
  // after both. The two simultaneous calls must share one install, or the phases would appear more
  // often.
  const each = ['downloading', 'verifying', 'extracting'];
  expect(phases()).toEqual([...each, ...each, 'validating', 'ready']);
  expect(statuses.at(-1)!.progress).toMatchObject({ percent: 100, total: plan.downloadSizeBytes });
  expect(await service.getInfo('uk')).toMatchObject({
    state: 'installed',
    installedSizeBytes: plan.expectedInstalledSizeBytes,
  });
  expect(readdirSync(join(root, '.tamberlyn-language-asset-install'))).toEqual([]);

  // Loading the folder with the real engine shows more than the status does. The misspelt word
  // starts at 17, after ten letters, a space, five letters and a space.
  const tool = await createTool({ language: 'uk-UA', assets: { rootPath: root } });
  expect(tool.checkDetailed('Українські файли встановленно.').matches).toMatchObject([
    { fromPos: 17, replacements: expect.arrayContaining(['встановлено']) },
  ]);
  tool.dispose();

  // Forgets the requests of the first install, so that the empty list below proves that the later
  // calls have not used the feed.
  feed.requests.length = 0;
  expect(await service.prepareInstall('uk')).toMatchObject({ requiresDownload: false });
  await service.ensureInstalled('uk');
  expect(feed.requests).toEqual([]);
});

it('finds mistakes with the installed English data', async () => {
  await start().service.ensureInstalled('en');
  const ngrams = { enabled: true, datasetBasePath: join(root, 'en', 'en.sqlite') } as const;
  const tool = await createTool({ language: 'en-US', assets: { rootPath: root }, ngrams });
  // "Plain" is itself a correct word, so the mistake shows only in its context.
  expect(tool.checkDetailed('The plain landed at noon.').matches).toMatchObject([
    { replacements: ['plane'] },
  ]);
  tool.dispose();
});

/** Publishes an archive with this file, and a manifest that describes it. */
async function publish(file: { name: string; content: Buffer }, announced: object = {}) {
  const archive = await zip([file]);
  const manifest = JSON.parse(published.get('uk/manifest.json')!.toString());
  // The second asset is the one for uk.dic. `announced` comes last, so a test can make the
  // manifest contradict the archive, for example with a wrong checksum.
  Object.assign(manifest.assets[1], {
    archiveSizeBytes: archive.length,
    installSizeBytes: file.content.length,
    sha256: createHash('sha256').update(archive).digest('hex'),
    ...announced,
  });
  feed.files.set('uk/uk.dic.zip', archive);
  feed.files.set('uk/manifest.json', Buffer.from(JSON.stringify(manifest)));
}
const words = Buffer.from('2\nдім\nсад');

// Each row spoils one thing and names the error that must follow. `publish` keeps the sizes and
// the checksum correct unless a row overrides them, so the install gets as far as the step that
// has to refuse. For instance, `words` has 15 bytes in UTF-8, and the row that announces 5 fails
// only for that reason.
it.each<[what: string, spoil: () => unknown, code: string, message: RegExp]>([
  [
    'another archive than announced',
    () => publish({ name: 'uk.dic', content: words }, { sha256: 'a'.repeat(64) }),
    'archive_mismatch',
    /uk\.dic\.zip did not match the published checksum/,
  ],
  [
    'an archive without its file',
    () => publish({ name: 'readme.txt', content: words }),
    'archive_missing_entry',
    /did not contain uk\.dic/,
  ],
  [
    'a file larger than announced',
    () => publish({ name: 'uk.dic', content: words }, { installSizeBytes: 5 }),
    'install_mismatch',
    /uk\.dic did not match/,
  ],
  [
    'a file that would leave its folder',
    () => publish({ name: '../../uk.dic', content: words }),
    'unknown',
    /invalid relative path/,
  ],
  [
    'data that the engine refuses',
    () => publish({ name: 'uk.dic', content: Buffer.from('<!doctype html>') }),
    'assets_invalid',
    /dictionary is damaged/,
  ],
  ['a missing archive', () => feed.files.delete('uk/uk.dic.zip'), 'download_failed', /\(HTTP 404\)/],
  [
    'a feed that falls silent',
    () => feed.interrupted.add('uk/uk.dic.zip'),
    'download_failed',
    /could not download/,
  ],
])('leaves the old data as they are after %s', async (_, spoil, code, message) => {
  await start().service.ensureInstalled('uk');
  // Without its manifest the language no longer counts as installed, so the next call downloads
  // again instead of returning at once. The other files remain as the old data that must survive.
  rmSync(join(root, 'uk', 'manifest.json'));
  const before = stored();
  await spoil();
  // The short limit makes the row with the silent feed fail soon instead of waiting for the
  // default of 30,000.
  const { service } = start({ silence: 500 });
  await expect(service.ensureInstalled('uk')).rejects.toMatchObject({
    code,
    message: expect.stringMatching(message),
  });
  expect(service.getStatus()).toMatchObject({ phase: 'error', errorCode: code, language: 'uk' });
  // `stored` reads all subfolders, so remains of the failed download would be noticed here as
  // well.
  expect(stored()).toEqual(before);
});

it('does not accept a mixture of old and new files', async () => {
  const { service } = start();
  await service.ensureInstalled('uk');
  // The missing file forces a new install.
  rmSync(join(root, 'uk', 'uk.aff'));
  const { rename } = files;
  // The first rename succeeds and the second fails, which leaves the install interrupted between
  // two files.
  vi.spyOn(files, 'rename')
    .mockImplementationOnce(rename)
    .mockRejectedValueOnce(new Error('The power has failed.'));
  // The spy changes only the module object. This call passes the change on to named imports of
  // `rename`, and the same call after the restore takes it back there, so it has to come second.
  syncBuiltinESMExports();
  await expect(service.ensureInstalled('uk')).rejects.toThrow('The power has failed.');
  expect(await service.getInfo('uk')).toMatchObject({ state: 'invalid' });
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  await service.ensureInstalled('uk');
  expect(await service.getInfo('uk')).toMatchObject({ state: 'installed' });
});

it('stops the download of an archive that is larger than announced', async () => {
  const { service, statuses } = start();
  const { downloadSizeBytes: announced } = await service.prepareInstall('uk');
  feed.files.set('uk/uk.dic.zip', Buffer.alloc(50_000_000));
  await expect(service.ensureInstalled('uk')).rejects.toMatchObject({ code: 'archive_mismatch' });
  // The transfer must end soon after the announced size, far below the 50,000,000 bytes offered.
  // The margin leaves room for data that arrives before the stop.
  expect(statuses.at(-1)!.progress!.transferred).toBeLessThan(announced! + 1_000_000);
});

it('can be cancelled, and prevents other changes while it runs', async () => {
  const { service, phases } = start();
  feed.interrupted.add('uk/uk.dic.zip');
  const install = service.ensureInstalled('uk');
  // Waits until the install has reached the file at which the feed hangs, so that it is surely
  // still running during the next checks.
  await eventually(() => expect(service.getStatus()).toMatchObject({ currentFile: 'uk.dic.zip' }));
  expect(await service.getInfo('uk')).toMatchObject({ state: 'installing' });
  await expect(service.ensureInstalled('en')).rejects.toThrow('already running');
  await expect(service.removeAssets('uk')).rejects.toThrow('cannot be removed');
  service.cancelInstall();
  await expect(install).rejects.toThrow('Language asset download cancelled.');
  expect(phases().at(-1)).toBe('cancelled');
  expect(stored()).toEqual({});
  // The feed must also see its open answer end. A rejected promise alone would not show that the
  // connection was closed.
  await eventually(() => expect(feed.answering.size).toBe(0));

  // A cancelled service must remain usable for another install and a removal.
  feed.interrupted.clear();
  await service.ensureInstalled('uk');
  await service.removeAssets('uk');
  expect(stored()).toEqual({});
  expect(service.getStatus()).toMatchObject({ phase: 'idle', language: null });
});

it('makes the checks close the files before and after it removes them', async () => {
  await start().service.ensureInstalled('uk');
  const found: boolean[] = [];
  // Notes at each call whether the dictionary still exists. True and then false means one call
  // before the removal and one after it.
  const { service } = start({ closeFiles: () => found.push(existsSync(join(root, 'uk', 'uk.dic'))) });
  await service.removeAssets('uk');
  expect(found).toEqual([true, false]);
});

it('counts the space of an interrupted download as free', async () => {
  const left = join(root, '.tamberlyn-language-asset-install', 'uk', 'run-1');
  mkdirSync(left, { recursive: true });
  writeFileSync(join(left, 'uk.dic.zip'), 'half');
  // The disk appears full as long as the old run's folder exists, so the plan can succeed only if
  // that folder is removed before the space is measured.
  const { service } = start({ freeBytes: async () => (existsSync(left) ? 0 : 1024 ** 4) });
  expect(await service.prepareInstall('uk')).toMatchObject({ canInstall: true });
  // The folder is created again, because an install must clear it too and not depend on the plan.
  mkdirSync(left, { recursive: true });
  await service.ensureInstalled('uk');
});

it('needs enough free space on the disk', async () => {
  const { requiredFreeBytes: required } = await start().service.prepareInstall('uk');
  expect(await start({ free: required! }).service.prepareInstall('uk')).toMatchObject({ canInstall: true });
  // Exactly the required amount is enough, and one byte less is refused, both in the plan and in
  // the install.
  const { service } = start({ free: required! - 1 });
  expect(await service.prepareInstall('uk')).toMatchObject({
    canInstall: false,
    errorCode: 'insufficient_space',
    message: expect.stringContaining('but only 0.0 GB is currently available'),
  });
  await expect(service.ensureInstalled('uk')).rejects.toMatchObject({ code: 'insufficient_space' });
});

// Each row makes one change to a valid manifest. Copying the first asset over the second keeps the
// number of files right, so the repeated file itself must be noticed. The loose checksum has the
// right length and valid digits, but in upper case.
it.each<[what: string, change: (manifest: { assets: Record<string, unknown>[] }) => unknown]>([
  ['of another version', (manifest) => Object.assign(manifest, { manifestVersion: 2 })],
  ['of another language', (manifest) => Object.assign(manifest, { language: 'en' })],
  ['with a file too few', ({ assets }) => assets.pop()],
  ['with a file twice', ({ assets }) => Object.assign(assets[1]!, assets[0])],
  [
    'with another place for a file',
    ({ assets }) => Object.assign(assets[0]!, { installFileName: '../uk.aff' }),
  ],
  ['without a size', ({ assets }) => Object.assign(assets[0]!, { archiveSizeBytes: 0 })],
  ['with a loose checksum', ({ assets }) => Object.assign(assets[0]!, { sha256: 'A'.repeat(64) })],
])('refuses a manifest %s', async (_, change) => {
  const manifest = JSON.parse(published.get('uk/manifest.json')!.toString());
  change(manifest);
  feed.files.set('uk/manifest.json', Buffer.from(JSON.stringify(manifest)));
  await expect(start().service.prepareInstall('uk')).rejects.toMatchObject({ code: 'manifest_invalid' });
});

it('reports the installed data without a feed', async () => {
  const { service } = start({ baseUrl: null });
  // The sizes are null without a feed, yet asking for the state still works. Only planning an
  // install fails.
  const info = { state: 'not_installed', downloadSizeBytes: null, expectedInstalledSizeBytes: null };
  for (const language of ['en', 'uk'] satisfies LanguageAssetLanguage[]) {
    expect(await service.getInfo(language)).toMatchObject(info);
    await expect(service.prepareInstall(language)).rejects.toMatchObject({ code: 'manifest_unavailable' });
  }
});
