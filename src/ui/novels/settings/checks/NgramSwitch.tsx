/*
 * Shows the switch for the English word statistics together with the state of their download.
 * Turning it on does not change the setting directly: it asks through useLanguageDownload, and the
 * setting follows when the files are ready. Below the switch, at most one message appears, with
 * progress first, then a failure, then missing data.
 */
import { Alert } from '@mui/material';
import { useState } from 'react';
import { useTexts } from '../../../i18n/use-texts';
import type { useCheckSettings } from '../../../textcheck/check-settings';
import { useLanguageDownload } from '../../../textcheck/language-data/LanguageDownload';
import { useLanguageAssets } from '../../../textcheck/language-data/language-assets';
import { languageFileSentence } from '../../../textcheck/language-data/language-files';
import { useNgramMessage, useNgramStatus } from '../../../textcheck/language-data/ngram-status';
import { Anchor } from './CheckFields';
import { SettingSwitch } from './SettingSwitch';

/**
 * The messages for the later phases. Any other phase during a download falls back to
 * ngramsDownloadingMessage.
 */
const messages: Partial<Record<string, string>> = {
  validating: 'ngramsValidatingMessage',
  verifying: 'ngramsVerifyingMessage',
  extracting: 'ngramsExtractingMessage',
};

/** The switch for checks with word statistics. These are large and are downloaded first when it is turned on. */
export function NgramSwitch({
  novelId,
  settings,
  change,
}: ReturnType<typeof useCheckSettings> & { novelId: string }) {
  const text = useTexts('novels.settings.spellcheck');
  const describe = useNgramMessage();
  // Whether the writer has last turned the switch on here. Without it, an earlier failure of the
  // English files would show as an error before the switch was touched.
  const [isWanted, setWanted] = useState(false);
  const { status } = useLanguageAssets();
  const download = useLanguageDownload();
  const isBusy = download.isBusyWith('en');
  const ngrams = useNgramStatus(novelId, settings.englishNgramRulesEnabled);
  // Turning off is saved at once. Turning on is saved in onReady, and until then the switch still
  // shows the stored value, which is off.
  const switchNgrams = (isOn: boolean) => {
    setWanted(isOn);
    if (!isOn) return void change({ englishNgramRulesEnabled: false });
    const question = {
      title: text('ngramsConfirmTitle'),
      body: text('ngramsConfirmBody'),
      action: text('ngramsConfirmAction'),
    };
    const onReady = () => change({ englishNgramRulesEnabled: true });
    void download.ask({ language: 'en', question, onReady });
  };
  // The status is shared by the languages, so a failure of another language must not appear at
  // this switch.
  const hasFailed = isWanted && status.phase === 'error' && status.language === 'en';
  return (
    <Anchor name="english-ngrams">
      <SettingSwitch
        texts="englishNgramRulesEnabled"
        checked={settings.englishNgramRulesEnabled}
        disabled={isBusy}
        onChange={switchNgrams}
      />
      {isBusy && (
        <Alert severity="info" variant="outlined" sx={{ mt: 1 }}>
          {text(messages[status.phase] ?? 'ngramsDownloadingMessage')}
        </Alert>
      )}
      {hasFailed && (
        <Alert severity="error" variant="outlined" sx={{ mt: 1 }}>
          {status.error ? languageFileSentence(status.error, status.errorCode) : text('ngramsEnableError')}
        </Alert>
      )}
      {ngrams?.available === false && !isBusy && !hasFailed && (
        <Alert severity="warning" variant="outlined" sx={{ mt: 1 }}>
          {describe(ngrams)}
        </Alert>
      )}
      {download.dialog}
    </Anchor>
  );
}
