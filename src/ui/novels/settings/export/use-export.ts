import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { NovelExportRequest } from '#shared/records/export';
import { useTexts } from '../../../i18n/use-texts';
import { bridge } from '../../../kit/bridge';
import { messageOf } from '../../../kit/errors';

/** Exports the novel to a file that the writer chooses, and shows the result. */
export function useExport() {
  const notify = useNotify();
  const [isExporting, setExporting] = useState(false);
  const text = useTexts('novels.settings.export');

  const exportNovel = async (request: NovelExportRequest) => {
    setExporting(true);
    try {
      const answer = await bridge.novelExport.exportNovel(request);
      if (answer.success) {
        notify(text('exported', { filePath: answer.filePath }), {
          type: 'success',
          autoHideDuration: 10_000,
        });
      } else if ('canceled' in answer) notify(text('canceled'), { type: 'info' });
      else notify(messageOf(answer.error) || text('failed'), { type: 'warning' });
    } catch (error) {
      notify(messageOf(error) || text('failed'), { type: 'warning' });
    } finally {
      setExporting(false);
    }
  };
  return { isExporting, exportNovel };
}
