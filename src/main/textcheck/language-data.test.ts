/*
 * Tests the state of installed language data, its removal, the error messages and the merging of
 * status changes. The tests of installed data work on real files: each gets its own copy of the
 * fixtures in a temporary folder, which environment variables make the data folder. They damage or
 * delete some of these files and compare what is then reported. The last two tests need no files
 * and call the error class and the merge directly.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { idleInstallStatus } from '#shared/records/idle-install-status';
import { writeNgramDataset } from '../../../test/support/ngram-dataset';
import { LanguageAssetService } from './language-assets';
import { buildLanguageAssetInfo, mergeInstallStatus } from './language-data';
import { LanguageAssetError } from './language-errors';
import { LanguageFeed } from './language-feed';
import { readLocalManifest } from './language-manifest';
import { buildNgramStatus } from './ngram-status';

describe('installed data', () => {
  let root: string;
  beforeEach(() => {
    // A new folder for each test, so that deleted or overwritten files do not affect the next one.
    root = mkdtempSync(join(tmpdir(), 'language-data-'));
    vi.stubEnv('TAMBERLYN_TEXT_CHECK_ASSET_ROOT', root);
    vi.stubEnv('TAMBERLYN_ENGLISH_NGRAM_DATASET_BASE_PATH', join(root, 'en.sqlite'));
    // The path is relative, so the tests have to be started from the project's root folder.
    cpSync('test/fixtures/grammar', root, { recursive: true });
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true });
  });
  const remove = (...files: string[]) => {
    for (const file of files) rmSync(join(root, 'uk', file));
  };

  it('is installed when the engine accepts it', async () => {
    const info = await buildLanguageAssetInfo('uk', await readLocalManifest('uk'));
    expect(info).toMatchObject({
      state: 'installed',
      message: null,
      canRemove: true,
      downloadSizeBytes: 100,
      expectedInstalledSizeBytes: 170,
      files: [
        { id: 'uk.aff', exists: true, expectedSizeBytes: 100, validationError: null },
        { id: 'uk.dic' },
      ],
    });
    // The installed size is the sum of the sizes on disk, while the expected sizes above come from
    // the manifest.
    expect(info.installedSizeBytes).toBe(info.files[0]!.sizeBytes! + info.files[1]!.sizeBytes!);
  });

  // Each row names the deleted files, then the state, its message and the error of the first file,
  // `uk.aff`. That error is null when only `uk.dic` is missing, and also without a manifest, since
  // both data files still exist.
  it.each([
    [
      ['uk.aff', 'uk.dic'],
      'not_installed',
      'system.settings.languageFiles.state.notInstalled',
      'File does not exist',
    ],
    [['uk.dic'], 'partial', 'system.settings.languageFiles.state.partial', null],
    [['manifest.json'], 'invalid', 'The Ukrainian language data is missing its local manifest.', null],
  ])('without %j it is %s', async (files, state, message, validationError) => {
    remove(...files);
    const info = await buildLanguageAssetInfo('uk', await readLocalManifest('uk'));
    expect(info).toMatchObject({ state, message, canRemove: state !== 'not_installed' });
    expect(info.files[0]!.validationError).toBe(validationError);
  });

  it('is invalid when the engine refuses it', async () => {
    // The manifest and both files are present, so the check gets as far as the engine. Its message
    // then appears for the files as well as for the whole.
    writeFileSync(join(root, 'uk', 'uk.dic'), 'no dictionary');
    const message = 'The Ukrainian dictionary is damaged.';
    const info = await buildLanguageAssetInfo('uk', await readLocalManifest('uk'));
    expect(info).toMatchObject({ state: 'invalid', message, files: [{ validationError: message }, {}] });
  });

  it('is removed with its manifest; a failed removal has an error message', async () => {
    const phases: string[] = [];
    const releaseFiles = vi.fn(async () => {});
    const service = new LanguageAssetService({
      feed: new LanguageFeed(null),
      onStatus: ({ phase }) => phases.push(phase),
      releaseFiles,
    });
    // Makes the first release fail, which happens before anything is deleted. The second removal
    // therefore still finds all the files.
    releaseFiles.mockRejectedValueOnce(new Error('Still open.'));
    await expect(service.removeAssets('uk')).rejects.toMatchObject({ code: 'remove_failed' });
    expect(service.getStatus()).toMatchObject({ phase: 'error', language: 'uk', error: 'Still open.' });
    // The files are released before they are deleted and once more afterwards.
    releaseFiles.mockResolvedValueOnce();
    // Answers the second release, when the files are gone but the status is not yet idle. So the
    // state is still `removing`, while `canRemove` is already false.
    releaseFiles.mockImplementationOnce(async () => {
      expect(await service.getInfo('uk')).toMatchObject({ state: 'removing', canRemove: false });
    });
    await service.removeAssets('uk');
    // The failed removal ends in `error` and the next one starts from there, without passing
    // through `idle`.
    expect(phases).toEqual(['removing', 'error', 'removing', 'idle']);
    expect(readdirSync(join(root, 'uk'))).toEqual([]);
    expect(await service.getInfo('uk')).toMatchObject({ state: 'not_installed' });
  });

  it('has a status for the English n-grams', () => {
    const texts = 'system.settings.languageFiles.ngrams.state';
    // No dataset has been written yet, so it is unavailable although n-grams are enabled.
    expect(buildNgramStatus(true)).toMatchObject({ available: false, message: `${texts}.notInstalled` });
    writeNgramDataset(join(root, 'en.sqlite'), [['a', 'word']]);
    // The reverse case: the files are usable even though the feature is switched off.
    expect(buildNgramStatus(false)).toMatchObject({
      enabled: false,
      available: true,
      message: null,
      datasetBasePath: join(root, 'en.sqlite'),
      files: [1, 2, 3].map((ngramSize) => ({ ngramSize, exists: true, validationError: null })),
    });
    // A damaged file shows the database's own message, whereas the missing file below gives the
    // state `partial`.
    writeFileSync(join(root, 'en.2grams.sqlite'), 'no database');
    expect(buildNgramStatus(true)).toMatchObject({ available: false, message: 'file is not a database' });
    rmSync(join(root, 'en.2grams.sqlite'));
    expect(buildNgramStatus(true)).toMatchObject({ message: `${texts}.partial` });
  });
});

it('errors have a readable message, without details about the manifest', () => {
  const message = (code: LanguageAssetError['code'], detail?: string) =>
    new LanguageAssetError({ code, detail }).message;
  expect(message('insufficient_space', 'Too full.')).toBe('Too full.');
  expect(message('manifest_invalid', 'x')).toBe('Tamberlyn received an invalid language data manifest.');
  // A code outside the table, possible only with a cast, gets the message for `unknown`.
  expect(message('strange' as never)).toBe('Tamberlyn could not complete the language-data operation.');
});

it('the progress stays until the installation ends, and an error until the next phase', () => {
  const progress = { percent: 50, transferred: 1, total: 2 };
  const loading = mergeInstallStatus(idleInstallStatus, {
    language: 'uk',
    phase: 'downloading',
    progress,
    currentFile: 'a',
  });
  const failed = mergeInstallStatus(loading, { phase: 'error', errorCode: 'download_failed', error: 'No.' });
  expect(failed).toEqual({
    language: 'uk',
    phase: 'error',
    progress,
    currentFile: 'a',
    errorCode: 'download_failed',
    error: 'No.',
  });
  // A null in a patch means no change, so it clears neither the progress nor, without a new phase,
  // the error.
  expect(mergeInstallStatus(failed, { progress: null })).toEqual(failed);
  // A new phase clears both error fields but keeps the progress and the current file. Only `idle`,
  // below, resets everything.
  expect(mergeInstallStatus(failed, { phase: 'ready' })).toEqual({ ...loading, phase: 'ready' });
  expect(mergeInstallStatus(failed, { phase: 'idle' })).toEqual(idleInstallStatus);
});
