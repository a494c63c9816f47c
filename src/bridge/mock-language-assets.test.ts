import { expect, test, vi } from 'vitest';
import { mockLanguageAssets } from './mock-language-assets';

test('a mocked language answers from its override until the overrides are cleared', async () => {
  const usual = { data: 'the usual way' };
  // Preparing, installing and removing are absent here, so passing one of them on would throw.
  const real = {
    getLanguageAssetInfo: async () => usual,
    getLanguageAssetInstallStatus: async () => usual,
    onLanguageAssetInstallStatus: () => () => {},
  };
  const save = vi.fn();
  const novels = { getList: async () => ({ data: [{ id: 'checked' }, { id: 'plain' }], total: 2 }) };
  const novelPreferences = {
    get: async (id: string) => ({
      data: { spellcheckSettings: { englishNgramRulesEnabled: id === 'checked' } },
    }),
    save,
  };
  // Listening starts before the first override, so that its announcement is recorded too.
  const { textCheck, testCalls } = mockLanguageAssets(real as never, { novels, novelPreferences } as never);
  const phases: string[] = [];
  textCheck.onLanguageAssetInstallStatus(({ phase }) => phases.push(phase));
  const en = { language: 'en' };

  await testCalls.setLanguageAssetOverride({
    ...en,
    installed: false,
    downloadSizeBytes: 10,
    expectedInstalledSizeBytes: 30,
  });
  expect((await textCheck.getLanguageAssetInfo(en)).data).toMatchObject({
    state: 'not_installed',
    installedSizeBytes: 0,
    message: 'English language data files are not installed.',
  });
  // 10 bytes to download and 30 installed make 40. The free space is the default of one gibibyte.
  expect((await textCheck.prepareLanguageAssetInstall(en)).data).toMatchObject({
    requiredFreeBytes: 40,
    availableFreeBytes: 1073741824,
  });
  await textCheck.installLanguageAssets(en);
  expect((await textCheck.getLanguageAssetInfo(en)).data).toMatchObject({
    state: 'installed',
    message: null,
  });
  expect(await textCheck.removeLanguageAssets(en)).toMatchObject({ data: { affectedNovelIds: ['checked'] } });
  expect(save).toHaveBeenCalledExactlyOnceWith({
    novelId: 'checked',
    spellcheckSettings: { englishNgramRulesEnabled: false },
  });
  // Setting the override, installing and removing each announce one phase.
  expect(phases).toEqual(['idle', 'ready', 'idle']);

  // Ukrainian has no override, so its request goes through even while English is mocked.
  expect(await textCheck.getLanguageAssetInfo({ language: 'uk' })).toBe(usual);
  await testCalls.clearLanguageAssetOverrides();
  expect(await textCheck.getLanguageAssetInstallStatus()).toBe(usual);
});
