import type { z } from 'zod';
import type { NovelExportRequest } from '#shared/records/export';

/** A paragraph of the export. All formats are written from the same list of blocks. */
export interface ExportBlock {
  kind: 'title' | 'author' | 'act' | 'chapter' | 'scene' | 'divider' | 'prose';
  text: string;
}

export type ExportOptions = z.output<typeof NovelExportRequest>;
