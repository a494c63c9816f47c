import { useNotify } from 'react-admin';
import type { NovelExportReply } from '#shared/channels/novels';
import { messageOf } from '../errors';
import { holdKeys } from '../keys/key-queue';
import { isInDialog } from '../keys/last-place';

/** The time in milliseconds that keys wait for the page's own dialog. It does not come if the system asks for the file. */
const longestWait = 1000;

/** Returns a function that runs an export to a file and tells the writer the result. */
export function useExportNotices(exported = 'novels.settings.export.exported') {
  const notify = useNotify();
  const fail = (error: unknown) =>
    notify(messageOf(error) || 'novels.settings.export.failed', { type: 'warning' });
  return async (run: () => Promise<NovelExportReply>) => {
    // The next letters are for the name of the file.
    const keys = holdKeys('field', isInDialog);
    setTimeout(keys.end, longestWait);
    try {
      const answer = await run();
      if (answer.success) {
        const { filePath } = answer;
        notify(exported, { type: 'success', autoHideDuration: 10_000, messageArgs: { filePath } });
      } else if ('canceled' in answer) notify('novels.settings.export.canceled', { type: 'info' });
      else fail(answer.error);
    } catch (error) {
      fail(error);
    }
  };
}
