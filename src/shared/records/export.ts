import { z } from 'zod';

/** The formats in which a novel can be exported. `story/export/novel-export.ts` has the function that writes each. */
export const exportFormats = {
  docx: { name: 'DOCX', extensions: ['docx'] },
  markdown: { name: 'Markdown', extensions: ['md'] },
  html: { name: 'HTML', extensions: ['html', 'htm'] },
};
const formatNames = Object.keys(exportFormats) as (keyof typeof exportFormats)[];
export const ExportFormat = z.enum(formatNames);
export type ExportFormat = z.infer<typeof ExportFormat>;

export const NovelExportRequest = z.object({
  novelId: z.string(),
  /** The scenes to export, by default all. */
  sceneIds: z.array(z.string()).optional(),
  /** The colours of sections whose text is exported, by default all. */
  includedSectionColors: z.array(z.string()).optional(),
  format: ExportFormat,
  includeProse: z.boolean().default(true),
  includeActTitles: z.boolean().default(true),
  includeSceneSubtitles: z.boolean().default(true),
  sceneDivider: z.enum(['asterisks', 'headings', 'none']).default('none'),
  /** The path of the file. It is only used in a scripted run. */
  outputPath: z.string().optional(),
});
export type NovelExportRequest = z.input<typeof NovelExportRequest>;

/** The lore as Markdown, which the page has written. */
export const LoreExportRequest = z.object({ title: z.string(), content: z.string() });
export type LoreExportRequest = z.infer<typeof LoreExportRequest>;
