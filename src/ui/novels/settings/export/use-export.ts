/*
 * Runs an export through the notices for exports and tracks its progress. The flag isExporting
 * turns true before the request starts and false once runExport has resolved.
 */
import { useState } from 'react';
import type { NovelExportRequest } from '#shared/records/export';
import { bridge } from '../../../kit/bridge';
import { useExportNotices } from '../../../kit/notices/export-notices';

/** Exports the novel to a file that the writer chooses. */
export function useExport() {
  const [isExporting, setExporting] = useState(false);
  const runExport = useExportNotices();
  const exportNovel = async (request: NovelExportRequest) => {
    setExporting(true);
    await runExport(() => bridge.novelExport.exportNovel(request));
    setExporting(false);
  };
  return { isExporting, exportNovel };
}
