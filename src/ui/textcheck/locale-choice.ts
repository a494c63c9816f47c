/*
 * Supplies the value, options and handlers for choosing the language of a novel's checks. A choice
 * either changes the settings directly or first goes through the download question, whose `dialog`
 * the caller has to render.
 */
import { offeredSpellcheckLocales } from '#shared/textcheck/locales';
import { useTexts } from '../i18n/use-texts';
import type { useCheckSettings } from './check-settings';
import { useLanguageDownload } from './language-data/LanguageDownload';
import { useLanguageAssetInfo } from './language-data/language-assets';

/** The language of a novel's checks. Ukrainian is set only after its data was installed. */
export function useLocaleChoice({
  settings,
  change,
}: Pick<ReturnType<typeof useCheckSettings>, 'settings' | 'change'>) {
  const translate = useTexts();
  const text = useTexts('novels.settings.spellcheck');
  const { ask, isBusyWith, dialog } = useLanguageDownload();
  const choose = (locale: string) => {
    if (locale !== 'uk-UA') return void change({ locales: [locale] });
    const question = {
      title: text('languageAssetConfirmTitle'),
      body: text('languageAssetConfirmBody'),
      action: text('languageAssetConfirmAction'),
    };
    // The settings change only in `onReady`. Until then `value` remains the earlier locale.
    void ask({ language: 'uk', question, onReady: () => change({ locales: ['uk-UA'] }) });
  };
  const value = settings.locales[0] ?? '';
  // Asked only while Ukrainian is the stored choice. Until the answer is there, `isDataMissing`
  // stays false, so the hint does not flash up during loading.
  const { data: info } = useLanguageAssetInfo('uk', { isLocal: true, enabled: value === 'uk-UA' });
  return {
    value,
    options: offeredSpellcheckLocales.map(({ id, name, labelKey }) => ({
      id,
      name: translate(labelKey, { _: name }),
    })),
    choose,
    isBusy: isBusyWith('uk'),
    isDataMissing: value === 'uk-UA' && info !== undefined && info.state !== 'installed',
    dialog,
  };
}
