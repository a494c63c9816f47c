import { useNotify } from 'react-admin';
import type { NovelExportReply } from '#shared/channels/novels';
import { messageOf } from '../errors';

/** Returns a function that runs an export to a file and tells the writer the result. */
export function useExportNotices(exported = 'novels.settings.export.exported') {
  const notify = useNotify();
  const fail = (error: unknown) =>
    notify(messageOf(error) || 'novels.settings.export.failed', { type: 'warning' });
  return async (run: () => Promise<NovelExportReply>) => {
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
