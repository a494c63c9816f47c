import { useQuery } from '@tanstack/react-query';
import { useTranslate } from 'react-admin';
import type { NgramStatus } from '#shared/records/textcheck';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { formatLanguageFileMessage } from './language-files';

/** Whether the word statistics for a novel's checks can be used. Undefined when they are not wanted. */
export function useNgramStatus(novelId: string, isWanted: boolean): NgramStatus | undefined {
  const translate = useTranslate();
  const { data, error } = useQuery({
    queryKey: ['ngramStatus', novelId],
    queryFn: async () => (await bridge.textCheck.getNgramStatus({ novelId })).data,
    enabled: isWanted,
  });
  if (!isWanted) return undefined;
  if (!error) return data;
  const message = messageOf(error) || translate('novels.settings.spellcheck.ngramsStatusLoadError');
  return { language: 'en', enabled: true, available: false, datasetBasePath: '', message, files: [] };
}

export function useNgramMessage() {
  const translate = useTranslate();
  return ({ message, language }: NgramStatus) =>
    formatLanguageFileMessage(
      translate,
      message,
      language,
      translate('novels.settings.spellcheck.ngramsUnavailableMessage'),
    );
}
