import { useQuery } from '@tanstack/react-query';
import { useTranslate } from 'react-admin';
import { offeredSpellcheckLocales } from '#shared/textcheck/locales';
import { bridge } from '../shell/bridge';

/** The languages of the checks. Ukrainian has data of its own, without which nothing would be found. */
export function useLocaleChoices(chosen: string | undefined) {
  const translate = useTranslate();
  const { data: state } = useQuery({
    queryKey: ['languageAssetInfo', 'uk'],
    queryFn: async () => (await bridge.textCheck.getLanguageAssetInfo({ language: 'uk' })).data.state,
  });
  return offeredSpellcheckLocales.map(({ id, name, labelKey }) => ({
    id,
    name: translate(labelKey, { _: name }),
    isMissing: id === 'uk-UA' && state !== 'installed' && id !== chosen,
  }));
}
