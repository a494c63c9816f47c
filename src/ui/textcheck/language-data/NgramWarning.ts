import { useEffect } from 'react';
import { useNotify } from 'react-admin';
import { useNavigate } from 'react-router';
import { isEnglishLocale } from '#shared/textcheck/locales';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import { useCheckSettings } from '../check-settings';
import { spellcheckSettingsPath } from '../spellcheck-settings';
import { useHasCheckedText } from '../text-checker';
import { useNgramMessage, useNgramStatus } from './ngram-status';

/** The faults that the writer has been told about in this window. */
const reported = new Set<string>();

/** Opens the check settings when a novel needs language data that is missing or damaged, once for each fault. */
export function NgramWarning() {
  const novelId = useOpenNovelId() ?? '';
  const hasText = useHasCheckedText(novelId);
  const notify = useNotify();
  const navigate = useNavigate();
  const describe = useNgramMessage();
  const register = useSavingRegister();
  const { settings } = useCheckSettings(novelId);
  const isWanted = hasText && settings.englishNgramRulesEnabled && isEnglishLocale(settings.locales[0]);
  const status = useNgramStatus(novelId, isWanted);
  useEffect(() => {
    // When data is removed, the program disables the checks that need it. This page may not know that yet.
    if (!status?.enabled || status.available) return;
    const fault = JSON.stringify([novelId, status.message, status.files.map((file) => file.validationError)]);
    if (reported.has(fault)) return;
    reported.add(fault);
    notify(describe(status), { type: 'warning' });
    // A writer who is typing stays in the text. The keys that they press next would be lost in the settings.
    if (register.globalStatus === 'saved')
      navigate(`${spellcheckSettingsPath(novelId)}?focusRule=english-ngrams`);
  }, [status, novelId, notify, navigate, describe, register]);
  return null;
}
