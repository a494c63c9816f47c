/*
 * Draws the settings section with one card for English and one for Ukrainian language data, where
 * the writer can refresh, install or remove it. The section owns what both cards share: one
 * download hook with its dialog, and the flag for a running removal. Each card queries its own
 * state and asks its own question before removing. After an installation or removal, the card
 * refreshes the language data, so that the display follows what is now on the disk.
 */
import { Alert, Box, Button, Card, Chip, CircularProgress, Stack, Typography } from '@mui/material';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { useSearchParams } from 'react-router';
import type { LanguageAssetLanguage, LanguageAssetState } from '#shared/records/textcheck';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { SettingsSection } from '../../kit/look/SettingsSection';
import { useLanguageDownload } from './LanguageDownload';
import { LanguageFacts, LanguageQuestion } from './LanguageQuestion';
import { refreshLanguageData, useLanguageAssetInfo, useLanguageAssets } from './language-assets';
import { formatLanguageFileMessage, languageFileSentence } from './language-files';

/** The settings for language data, which is not part of the program and has to be downloaded. */
export function LanguageFilesSection() {
  const text = useTexts('system.settings.languageFiles');
  const section = useRef<HTMLDivElement>(null);
  const [search, setSearch] = useSearchParams();
  // An address with `focus=language-files` asks for this section to be scrolled into view.
  const isSought = search.get('focus') === 'language-files';
  const { isBusy } = useLanguageAssets();
  const download = useLanguageDownload();
  const [isRemoving, setRemoving] = useState(false);
  // Three sources hold the buttons: the shared status of the language data, the download hook,
  // which also counts its open question, and a removal started from either card.
  const cards = { download, isHeld: isBusy || download.isBusy || isRemoving, setRemoving };
  // Runs again after the parameter is deleted, but then `isSought` is false and it ends at once.
  // Other parameters stay in the address. Replacing the entry keeps the Back button from returning
  // to the address that scrolls.
  useEffect(() => {
    if (!isSought) return;
    section.current?.scrollIntoView({ behavior: 'smooth' });
    search.delete('focus');
    setSearch(search, { replace: true });
  }, [isSought, search, setSearch]);
  return (
    <Box ref={section} sx={{ scrollMarginTop: 96 }}>
      <SettingsSection title={text('title_title')} description={text('description_action_instruction')}>
        <Stack spacing={2}>
          <LanguageCard language="en" {...cards} />
          <LanguageCard language="uk" {...cards} />
        </Stack>
      </SettingsSection>
      {download.dialog}
    </Box>
  );
}

/**
 * Two columns are needed because a chip accepts `default` as its color, while an alert has no such
 * severity. The `satisfies` clause makes a state without an entry a type error.
 */
const states = {
  installed: { color: 'success', severity: 'success' },
  partial: { color: 'warning', severity: 'warning' },
  invalid: { color: 'error', severity: 'error' },
  installing: { color: 'info', severity: 'info' },
  removing: { color: 'info', severity: 'info' },
  not_installed: { color: 'default', severity: 'info' },
} as const satisfies Record<LanguageAssetState, object>;

/**
 * The first part of the text keys for each language: `uk` leads to `ukrainian.confirmTitle`, for
 * example.
 */
const names = { en: 'english', uk: 'ukrainian' };

interface LanguageCardProps {
  language: LanguageAssetLanguage;
  download: ReturnType<typeof useLanguageDownload>;
  /** True while anything is installed or removed, since only one language can be at a time. */
  isHeld: boolean;
  /**
   * Sets the flag in the section and not in the card, so that a removal here also locks the
   * buttons of the other card.
   */
  setRemoving: (isRemoving: boolean) => void;
}

function LanguageCard({ language, download, isHeld, setRemoving }: LanguageCardProps) {
  const translate = useTexts();
  const notify = useNotify();
  const text = useTexts('system.settings.languageFiles');
  const { data: info, error, isLoading, refetch } = useLanguageAssetInfo(language);
  // Concerns only the question before a removal. The question before a download belongs to the
  // shared hook.
  const [isAsking, setAsking] = useState(false);
  const name = names[language];
  // Without an answer from the query, the card counts as not installed and shows the install
  // button, which stays disabled while the query is loading.
  const state = info?.state ?? 'not_installed';
  const titleId = `language-files-${language}`;

  // In an effect, so that an error is reported when it appears and not again with each render.
  useEffect(() => {
    if (error) notify(messageOf(error) || 'system.settings.languageFiles.refreshError', { type: 'warning' });
  }, [error, notify]);

  // The question is handed over in advance, but the hook shows it only if its check finds that a
  // download is required.
  const install = () =>
    download.ask({
      language,
      question: {
        title: text(`${name}.confirmTitle`, { context: 'title' }),
        body: text(`${name}.confirmBody`, { context: 'settings' }),
        action: text(`${name}.confirmAction`, { context: 'action_command' }),
      },
      // Called in two cases: the data turned out to be there already, or the download has just
      // finished. Both refresh the cards, since the first means that this card was out of date.
      // Only the first needs a message.
      onReady: ({ wasInstalled }) => {
        refreshLanguageData();
        if (wasInstalled) notify('system.settings.languageFiles.alreadyInstalled', { type: 'info' });
      },
    });

  // The question closes before the work starts, and both cards stay locked until the call has
  // ended.
  const remove = async () => {
    setAsking(false);
    setRemoving(true);
    try {
      const { affectedNovelIds } = (await bridge.textCheck.removeLanguageAssets({ language })).data;
      // Only the English data has a setting in each novel, which the program has now switched off.
      const count = affectedNovelIds.length;
      // Stays silent if no novel is affected. With three ids in the answer, the message gets a
      // count of 3.
      if (count > 0) notify(text('english.removedWithAffectedNovels', { count }), { type: 'info' });
    } catch (failure) {
      // The general text is used only if the failure yields no sentence of its own.
      notify(languageFileSentence(messageOf(failure)) || text('removeError'), { type: 'warning' });
    } finally {
      // In `finally`, because a failed removal would otherwise leave the buttons of both cards
      // disabled. The refresh is needed after a failure too, so that the card shows the actual
      // state and not the one from before the attempt.
      setRemoving(false);
      refreshLanguageData();
    }
  };

  // The download size is set to null once the data is installed, since nothing is left to
  // download. The install button is offered in all other states, so partial or invalid data can be
  // installed again. The question before a removal needs `info` for its path and size, so it is
  // not drawn without it.
  return (
    <Card component="section" variant="outlined" aria-labelledby={titleId} sx={{ p: 2 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <Typography id={titleId} variant="subtitle1" component="h3">
          {text(`${name}.title_title`)}
        </Typography>
        <Chip size="small" color={states[state].color} label={text(`state.${state}_settings`)} />
      </Box>
      <Typography variant="body2" sx={{ mb: 1.5 }}>
        {text(`${name}.description_settings`)}
      </Typography>
      {isLoading && (
        // As high as the facts that follow, so that the settings below do not move.
        <Box sx={{ display: 'flex', gap: 1, height: 100 }}>
          <CircularProgress size={16} />
          <Typography variant="body2">{text('loading')}</Typography>
        </Box>
      )}
      {info && (
        <LanguageFacts
          facts={{ ...info, downloadSizeBytes: state === 'installed' ? null : info.downloadSizeBytes }}
        />
      )}
      {info?.message && (
        <Alert severity={states[state].severity} sx={{ mt: 1.5 }}>
          {formatLanguageFileMessage(translate, info.message, language)}
        </Alert>
      )}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, mt: 1.5 }}>
        <Button size="small" disabled={isHeld || isLoading} onClick={() => refetch()}>
          {text('actions.refresh_action_command')}
        </Button>
        {state !== 'installed' && (
          <Button size="small" variant="contained" disabled={isHeld || isLoading} onClick={install}>
            {text('actions.install_action_command')}
          </Button>
        )}
        {info?.canRemove && (
          <Button size="small" color="warning" disabled={isHeld || isLoading} onClick={() => setAsking(true)}>
            {text('actions.remove_action_command')}
          </Button>
        )}
      </Box>
      {info && isAsking && (
        <LanguageQuestion
          title={text(`${name}.removeTitle`, { context: 'settings_action_command' })}
          body={text(`${name}.removeBody`, { context: 'settings' })}
          action={text(`${name}.removeAction`, { context: 'action_command' })}
          facts={{
            languageDirectoryPath: info.languageDirectoryPath,
            installedSizeBytes: info.installedSizeBytes,
          }}
          notice={text(`${name}.removeWarning`, { context: 'settings' })}
          color="warning"
          onConfirm={remove}
          onClose={() => setAsking(false)}
        />
      )}
    </Card>
  );
}
