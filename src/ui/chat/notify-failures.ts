import { useCallback, useEffect } from 'react';
import { useNotify } from 'react-admin';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';

/** Notifies the writer of a failure. `sentence` is a translation key such as `chat.loadError`. */
export function useWarning() {
  const notify = useNotify();
  const translate = useTexts();
  return useCallback(
    (sentence: string, error: unknown) =>
      notify(translate(sentence, { message: messageOf(error) }), { type: 'warning' }),
    [notify, translate],
  );
}

/** Runs a task and returns its result. When it fails, the writer is notified and the result is undefined. */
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

/** Notifies the writer when data could not be loaded. */
export function useLoadWarning(error: unknown) {
  const warn = useWarning();
  useEffect(() => {
    if (error) warn('chat.loadError', error);
  }, [warn, error]);
}
