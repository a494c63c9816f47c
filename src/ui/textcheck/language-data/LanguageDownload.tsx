import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import type { LanguageAssetInstallPlan, LanguageAssetLanguage } from '#shared/records/textcheck';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { LanguageQuestion, type LanguageQuestionProps } from './LanguageQuestion';
import { isFailureShown, useLanguageAssets } from './language-assets';
import { languageFileSentence } from './language-files';

interface Wish {
  language: LanguageAssetLanguage;
  /** The question that the writer must confirm before the download. */
  question: Pick<LanguageQuestionProps, 'title' | 'body' | 'action'>;
  /** Called when the data is available, unless the writer has left the page in the meantime. */
  onReady: (wasThere: boolean) => void;
}

/** Checks whether language data is installed, and offers to download it. The caller has to render `dialog`. */
export function useLanguageDownload() {
  const notify = useNotify();
  const { status, isInstalling } = useLanguageAssets();
  /** The language whose data is being looked for or downloaded. */
  const [wanted, setWanted] = useState<LanguageAssetLanguage | null>(null);
  const [asked, setAsked] = useState<{ wish: Wish; plan: LanguageAssetInstallPlan } | null>(null);
  const isHere = useIsHere();
  const fail = (error: unknown) =>
    notify(languageFileSentence(messageOf(error)) || 'system.settings.languageFiles.installError', {
      type: 'warning',
    });

  const asker = useRef<Element | null>(null);
  const isAtWork = wanted !== null || asked !== null;
  useEffect(() => {
    if (isAtWork) return;
    // The button was disabled in the meantime and has lost the focus.
    const isLost = document.activeElement === document.body;
    if (isLost && asker.current instanceof HTMLElement) asker.current.focus({ preventScroll: true });
    asker.current = null;
  }, [isAtWork]);

  const ask = async (wish: Wish) => {
    const { language } = wish;
    asker.current = document.activeElement;
    setWanted(language);
    try {
      const { data: plan } = await bridge.textCheck.prepareLanguageAssetInstall({ language });
      if (plan.requiresDownload) setAsked({ wish, plan });
      else if (isHere.current) wish.onReady(true);
    } catch (error) {
      fail(error);
    } finally {
      setWanted(null);
    }
  };
  const install = async ({ language, onReady }: Wish) => {
    setAsked(null);
    setWanted(language);
    try {
      await bridge.textCheck.installLanguageAssets({ language });
      if (isHere.current) onReady(false);
    } catch (error) {
      if (!isFailureShown()) fail(error);
    } finally {
      setWanted(null);
    }
  };

  const dialog = asked && (
    <LanguageQuestion
      {...asked.wish.question}
      facts={asked.plan}
      notice={asked.plan.message && languageFileSentence(asked.plan.message, asked.plan.errorCode)}
      disabled={!asked.plan.canInstall}
      onConfirm={() => install(asked.wish)}
      onClose={() => setAsked(null)}
    />
  );
  const isBusyWith = (language: LanguageAssetLanguage) =>
    wanted === language || (isInstalling && status.language === language);
  return { ask, isBusyWith, isAtWork, dialog };
}

function useIsHere() {
  const isHere = useRef(false);
  useEffect(() => {
    isHere.current = true;
    return () => {
      isHere.current = false;
    };
  }, []);
  return isHere;
}
