/*
 * Shows the state of the shared language data job in a corner of the window. While a job runs, it
 * draws a progress notice whose texts are picked by the phase. Otherwise it draws the failure
 * notice, which is open only after an error that was not dismissed.
 */
import { Button } from '@mui/material';
import { useState } from 'react';
import type { LanguageAssetInstallStatus } from '#shared/records/textcheck';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { formatBytes } from '../../kit/format-bytes';
import { CornerNotice, ProgressNotice } from '../../kit/notices/CornerNotice';
import { useIsChatWindow } from '../../kit/open-novel-id';
import { useLanguageAssets } from './language-assets';
import { languageFileSentence } from './language-files';

/** The progress or failure of installing and removing language data, visible on every page. */
export function LanguageAssetProgressPanel() {
  const translate = useTexts();
  const { status, isBusy } = useLanguageAssets();
  const isChatWindow = useIsChatWindow();
  const { phase, progress } = status;
  // Holds the dismissed status object itself and not a flag. If a second attempt fails and brings
  // a new status object, it differs from this one, so the notice opens again even with the same
  // message.
  const [dismissed, setDismissed] = useState<LanguageAssetInstallStatus | null>(null);
  const text = useTexts('system.languageAssets');
  const dismiss = () => setDismissed(status);
  // Stands after the hooks, since React needs them to run in the same order in each render.
  if (isChatWindow) return null;
  if (!isBusy)
    return (
      <CornerNotice
        isOpen={phase === 'error' && dismissed !== status}
        onClose={dismiss}
        message={status.error ? languageFileSentence(status.error, status.errorCode) : text('error.fallback')}
      >
        <Button size="small" onClick={dismiss}>
          {text('actions.dismiss')}
        </Button>
      </CornerNotice>
    );

  // Without a language, `en` only keeps the lookup valid, and the result is not used below. With
  // `uk`, the locale is `ukUA`, which ends the text key for the name.
  const locale = { en: 'enUS', uk: 'ukUA' }[status.language ?? 'en'];
  const language = status.language
    ? translate(`novels.settings.spellcheck.localeNames.${locale}`)
    : text('defaultLanguage');
  const currentFile = status.currentFile ?? text('downloading.defaultFile');
  // Without progress numbers, a general sentence is shown. With them, the percentage is rounded,
  // so 41.6 appears as 42.
  const describeDownload = () =>
    progress
      ? text('downloading.progress', {
          currentFile,
          language,
          transferred: formatBytes(progress.transferred),
          total: formatBytes(progress.total),
          percent: Math.round(progress.percent),
        })
      : text('downloading.fallback');
  // The phase is part of the text keys, so each phase that counts as busy needs a title, and each
  // except `downloading` also a body. A removal gets no percentage, even if the status carries
  // progress, and only a download can be cancelled.
  return (
    <ProgressNotice
      title={text(`${phase}.title`, { language })}
      percent={phase === 'removing' ? undefined : progress?.percent}
      text={phase === 'downloading' ? describeDownload() : text(`${phase}.body`, { currentFile, language })}
    >
      {phase === 'downloading' && (
        <Button size="small" onClick={() => void bridge.textCheck.cancelLanguageAssetInstall()}>
          {text('actions.cancel')}
        </Button>
      )}
    </ProgressNotice>
  );
}
