import { useCallback, useEffect } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { messageOf } from '../kit/errors';

/** Tells the writer of a failure in a sentence of the interface, `chat.loadError` for one. */
export function useWarning() {
  const notify = useNotify();
  const translate = useTranslate();
  return useCallback(
    (sentence: string, error: unknown) =>
      notify(translate(sentence, { message: messageOf(error) }), { type: 'warning' }),
    [notify, translate],
  );
}

/** Does something that may fail, and answers nothing when it has failed and the writer was told. */
export function useAttempt() {
  const warn = useWarning();
  return useCallback(
    async <Answer>(work: () => Promise<Answer>, sentence = 'chat.loadError'): Promise<Answer | undefined> => {
      try {
        return await work();
      } catch (error) {
        warn(sentence, error);
      }
    },
    [warn],
  );
}

/** Tells the writer of what could not be read. */
export function useLoadWarning(error: unknown, sentence = 'chat.loadError') {
  const warn = useWarning();
  useEffect(() => {
    if (error) warn(sentence, error);
  }, [warn, error, sentence]);
}
