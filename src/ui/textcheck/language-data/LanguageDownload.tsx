import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import type { LanguageAssetInstallPlan, LanguageAssetLanguage } from '#shared/records/textcheck';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { returnToPlace } from '../../kit/keys/last-place';
import { LanguageQuestion, type LanguageQuestionProps } from './LanguageQuestion';
import { isFailureShown, useLanguageAssets } from './language-assets';
import { languageFileSentence } from './language-files';

interface DownloadRequest {
  language: LanguageAssetLanguage;
  /** The question that the writer must confirm before the download. */
  question: Pick<LanguageQuestionProps, 'title' | 'body' | 'action'>;
  /** Called when the data is available, unless the writer has left the page in the meantime. */
  onReady: (data: { wasInstalled: boolean }) => void;
}

/** Checks whether language data is installed, and offers to download it. The caller has to render `dialog`. */
export function useLanguageDownload() {
  const notify = useNotify();
  const { status, isInstalling } = useLanguageAssets();
  /** The language whose data is being looked for or downloaded. */
  const [pendingLanguage, setPendingLanguage] = useState<LanguageAssetLanguage | null>(null);
  const [asked, setAsked] = useState<{ request: DownloadRequest; plan: LanguageAssetInstallPlan } | null>(
    null,
  );
  const isMounted = useIsMounted();
  /** Shows a message until the writer clicks elsewhere. */
  const warn = (message: string) => notify(message, { type: 'warning', autoHideDuration: null });
  const fail = (error: unknown) =>
    warn(languageFileSentence(messageOf(error)) || 'system.settings.languageFiles.installError');

  const isBusy = pendingLanguage !== null || asked !== null;
  // The button is disabled in the meantime and loses the focus.
  useEffect(() => (isBusy ? () => void returnToPlace() : undefined), [isBusy]);

  const ask = async (request: DownloadRequest) => {
    const { language } = request;
    setPendingLanguage(language);
    try {
      const { data: plan } = await bridge.textCheck.prepareLanguageAssetInstall({ language });
      if (plan.requiresDownload) setAsked({ request, plan });
      else if (isMounted.current) request.onReady({ wasInstalled: true });
    } catch (error) {
      const info = await bridge.textCheck.getLanguageAssetInfo({ language, isLocal: true }).catch(() => null);
      // The program's own message would ask the writer to try again later.
      if (info?.data.isUnpublished) warn('system.languageAssets.unpublished');
      else fail(error);
    } finally {
      setPendingLanguage(null);
    }
  };
  const install = async ({ language, onReady }: DownloadRequest) => {
    setAsked(null);
    setPendingLanguage(language);
    try {
      await bridge.textCheck.installLanguageAssets({ language });
      if (isMounted.current) onReady({ wasInstalled: false });
    } catch (error) {
      if (!isFailureShown()) fail(error);
    } finally {
      setPendingLanguage(null);
    }
  };

  const dialog = asked && (
    <LanguageQuestion
      {...asked.request.question}
      facts={asked.plan}
      notice={asked.plan.message && languageFileSentence(asked.plan.message, asked.plan.errorCode)}
      disabled={!asked.plan.canInstall}
      onConfirm={() => install(asked.request)}
      onClose={() => setAsked(null)}
    />
  );
  const isBusyWith = (language: LanguageAssetLanguage) =>
    pendingLanguage === language || (isInstalling && status.language === language);
  return { ask, isBusyWith, isBusy, dialog };
}

function useIsMounted() {
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return isMounted;
}
