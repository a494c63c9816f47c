/*
 * Asks the program for the state of the word statistics and words the message about it. A failed
 * request becomes a status of the usual shape, so callers need no separate path for errors.
 */
import { useQuery } from '@tanstack/react-query';
import type { NgramStatus } from '#shared/records/textcheck';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { formatLanguageFileMessage } from './language-files';

/** Whether the word statistics for a novel's checks can be used. Undefined when they are not wanted. */
export function useNgramStatus(novelId: string, isWanted: boolean): NgramStatus | undefined {
  const translate = useTexts();
  const { data, error } = useQuery({
    queryKey: ['ngramStatus', novelId],
    queryFn: async () => (await bridge.textCheck.getNgramStatus({ novelId })).data,
    enabled: isWanted,
  });
  // A disabled query may still hold a cached answer, which must not reach the caller.
  if (!isWanted) return undefined;
  // Undefined until the first answer arrives. After an error, older data is passed over.
  if (!error) return data;
  const message = messageOf(error) || translate('novels.settings.spellcheck.ngramsStatusLoadError');
  // `enabled` is true so that NgramWarning reports the failure; it skips a status that is not
  // enabled.
  return { language: 'en', enabled: true, available: false, datasetBasePath: '', message, files: [] };
}

export function useNgramMessage() {
  const translate = useTexts();
  return ({ message, language }: NgramStatus) =>
    formatLanguageFileMessage(
      translate,
      message,
      language,
      translate('novels.settings.spellcheck.ngramsUnavailableMessage'),
    );
}
