import { z } from 'zod';

export const ExportFormat = z.enum(['docx', 'markdown', 'html']);
export type ExportFormat = z.infer<typeof ExportFormat>;

export const NovelExportRequest = z.object({
  novelId: z.string(),
  /** The scenes to export; none means all. */
  sceneIds: z.array(z.string()).optional(),
  /** The colours of collapsible sections whose text is exported; absent means all. */
  includedSectionColors: z.array(z.string()).optional(),
  format: ExportFormat,
  includeProse: z.boolean().default(true),
  includeActTitles: z.boolean().default(true),
  includeSceneSubtitles: z.boolean().default(true),
  sceneDivider: z.enum(['asterisks', 'headings', 'none']).default('none'),
  /** Where to write without asking; heard only in the scripted run mode. */
  outputPath: z.string().optional(),
});
export type NovelExportRequest = z.input<typeof NovelExportRequest>;

/** What the page has written of the codex, as Markdown. */
export const LoreExportRequest = z.object({ title: z.string(), content: z.string() });
export type LoreExportRequest = z.infer<typeof LoreExportRequest>;
