import type { z } from 'zod';
import type { NovelExportRequest } from '#shared/records/export';

/** The export as a list of paragraphs, each of one kind; every format writes the same list. */
export interface ExportBlock {
  kind: 'title' | 'author' | 'act' | 'chapter' | 'scene' | 'divider' | 'prose';
  text: string;
}

export type ExportOptions = z.output<typeof NovelExportRequest>;
