import { useEffect } from 'react';
import { useNotify } from 'react-admin';
import { useNavigate } from 'react-router';
import { isEnglishLocale } from '#shared/textcheck/locales';
import { useOpenNovelId } from '../../kit/refreshers';
import { useCheckSettings } from '../check-settings';
import { spellcheckSettingsPath } from '../spellcheck-settings';
import { useHasCheckedText } from '../text-checker';
import { useNgramMessage, useNgramStatus } from './ngram-status';

/** What the writer has heard of in this window. */
const told = new Set<string>();

/** Leads a writer whose novel is checked with missing data to where that can be mended, once for each fault. */
export function NgramWarning() {
  const novelId = useOpenNovelId() ?? '';
  const hasText = useHasCheckedText(novelId);
  const notify = useNotify();
  const navigate = useNavigate();
  const describe = useNgramMessage();
  const { settings } = useCheckSettings(novelId);
  const isWanted = hasText && settings.englishNgramRulesEnabled && isEnglishLocale(settings.locales[0]);
  const status = useNgramStatus(novelId, isWanted);
  useEffect(() => {
    // With the data the program has turned off what needs it, and this page may not know yet.
    if (!status?.enabled || status.available) return;
    const fault = JSON.stringify([novelId, status.message, status.files.map((file) => file.validationError)]);
    if (told.has(fault)) return;
    told.add(fault);
    notify(describe(status), { type: 'warning' });
    navigate(`${spellcheckSettingsPath(novelId)}?focusRule=english-ngrams`);
  }, [status, novelId, notify, navigate, describe]);
  return null;
}
