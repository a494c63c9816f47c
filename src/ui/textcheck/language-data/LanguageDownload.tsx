import { Alert, Button, Dialog, DialogActions, DialogContent, DialogTitle, Typography } from '@mui/material';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { LanguageAssetInstallPlan, LanguageAssetLanguage } from '#shared/records/textcheck';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { formatBytes } from '../../kit/format-bytes';
import { isFailureShown, useLanguageAssets } from './language-assets';
import { languageFileSentence } from './language-files';

interface Wish {
  language: LanguageAssetLanguage;
  /** The question that the writer must confirm before the download. */
  question: { title: string; body: string; action: string };
  /** Called when the data is available, unless the writer has left the page in the meantime. */
  onReady: (wasThere: boolean) => void;
}

/** Checks whether language data is installed, and offers to download it. The caller has to render `dialog`. */
export function useLanguageDownload() {
  const translate = useTranslate();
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
    <Dialog open onClose={() => setAsked(null)} fullWidth maxWidth="sm">
      <DialogTitle>{asked.wish.question.title}</DialogTitle>
      <DialogContent>
        <Typography sx={{ mb: 2 }}>{asked.wish.question.body}</Typography>
        <LanguageFacts facts={asked.plan} />
        {asked.plan.message && (
          <Alert severity={asked.plan.canInstall ? 'info' : 'warning'} variant="outlined" sx={{ mt: 2 }}>
            {languageFileSentence(asked.plan.message, asked.plan.errorCode)}
          </Alert>
        )}
      </DialogContent>
      <DialogActions>
        <Button onClick={() => setAsked(null)}>{translate('ra.action.cancel')}</Button>
        <Button variant="contained" disabled={!asked.plan.canInstall} onClick={() => install(asked.wish)}>
          {asked.wish.question.action}
        </Button>
      </DialogActions>
    </Dialog>
  );
  const isBusyWith = (language: LanguageAssetLanguage) =>
    wanted === language || (isInstalling && status.language === language);
  return { ask, isBusyWith, isAtWork, dialog: dialog as ReactNode };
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

const sizes = {
  installedSizeBytes: 'installedSize',
  downloadSizeBytes: 'downloadSize',
  expectedInstalledSizeBytes: 'expectedSize',
  requiredFreeBytes: 'requiredFreeSpace',
  availableFreeBytes: 'availableFreeSpace',
} as const;

type Facts = { languageDirectoryPath: string } & { [size in keyof typeof sizes]?: number | null };

/** The folder and the size of language data. */
export function LanguageFacts({ facts }: { facts: Facts }) {
  const translate = useTranslate();
  const text = (name: string, values: object) =>
    translate(`system.settings.languageFiles.${name}`, { context: 'settings', ...values });
  return (
    <Typography variant="body2" color="text.secondary" component="div" sx={{ overflowWrap: 'anywhere' }}>
      <div>{text('location', { path: facts.languageDirectoryPath })}</div>
      {Object.entries(sizes).map(([name, key]) => {
        const bytes = facts[name as keyof typeof sizes];
        if (bytes === null || bytes === undefined) return null;
        return <div key={name}>{text(key, { size: formatGigabytes(bytes), bytes: formatBytes(bytes) })}</div>;
      })}
    </Typography>
  );
}

const formatGigabytes = (bytes: number) => `${(bytes / 1024 ** 3).toFixed(1)} GB`;
