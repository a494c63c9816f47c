import { useNotify } from 'react-admin';
import type { NovelExportReply } from '#shared/channels/novels';
import { messageOf } from '../errors';
import { holdKeys, isAwaited, typeKeysIn } from '../keys/key-queue';
import { isInDialog, isWriting, writingPlace } from '../keys/writing-place';

/** Returns a function that runs an export to a file and tells the writer the result. */
export function useExportNotices(exported = 'novels.settings.export.exported') {
  const notify = useNotify();
  const fail = (error: unknown) =>
    notify(messageOf(error) || 'novels.settings.export.failed', { type: 'warning' });
  return async (run: () => Promise<NovelExportReply>) => {
    // The dialog that asks for the file opens a moment later. Letters typed until then are for it, but those of most
    // systems open outside of the page, so they wait for a second only.
    const keys = holdKeys('field', () => isInDialog() && isWriting());
    const place = writingPlace();
    const stopWaiting = () => {
      // After a click elsewhere, the letters are still for the text that the writer was in.
      if (place && !isAwaited(keys)) typeKeysIn(place, keys);
      keys.end();
    };
    setTimeout(stopWaiting, 1000);
    try {
      const answer = await run();
      if (answer.success) {
        const { filePath } = answer;
        notify(exported, { type: 'success', autoHideDuration: 10_000, messageArgs: { filePath } });
      } else if ('canceled' in answer) notify('novels.settings.export.canceled', { type: 'info' });
      else fail(answer.error);
    } catch (error) {
      fail(error);
    } finally {
      stopWaiting();
    }
  };
}
