/*
 * Checks the settings kept for one novel, from automatic summaries to lore floaters, and derives
 * the TypeScript types from the same schemas. The schemas of the single groups are combined into
 * the schema of a change, in which only the novel's id is required. The schema of the full record
 * reuses those fields and replaces the ones that must be more complete there than in a change.
 */
import { z } from 'zod';
import { SpellcheckSettings, type SpellcheckSettingsChange } from './textcheck';

export const AutoSummarySettings = z.object({
  mode: z.enum(['off', 'regenerate', 'update', 'smart']),
  regeneratePromptId: z.string().nullable(),
  updatePromptId: z.string().nullable(),
  model: z.object({ connectionId: z.string(), modelId: z.string() }).nullable(),
  includeRewriteApply: z.boolean().default(false),
});
export type AutoSummarySettings = z.infer<typeof AutoSummarySettings>;
export type AutoSummaryMode = AutoSummarySettings['mode'];

/**
 * The type is the parsed form, in which `includeRewriteApply` is required, so it is spelled out
 * here although the schema has a default.
 */
export const defaultAutoSummarySettings: AutoSummarySettings = {
  mode: 'off',
  regeneratePromptId: null,
  updatePromptId: null,
  model: null,
  includeRewriteApply: false,
};

export const ExportSettings = z.object({ includedSectionColors: z.array(z.string()) });
export type ExportSettings = z.infer<typeof ExportSettings>;

export const DialogueLineSettings = z.object({ promptId: z.string().nullable() });
export type DialogueLineSettings = z.infer<typeof DialogueLineSettings>;
export const defaultDialogueLineSettings: DialogueLineSettings = { promptId: null };

export const FloaterMode = z.enum(['minimal', 'compact', 'extended']);
export type FloaterMode = z.infer<typeof FloaterMode>;
export const FloaterView = z.enum(['preview', 'chat']);
export type FloaterView = z.infer<typeof FloaterView>;

export const LoreFloaterSetting = z.object({
  /** The lore entry that the floater shows. */
  sourceId: z.string(),
  x: z.number(),
  y: z.number(),
  mode: FloaterMode,
  view: FloaterView.default('preview'),
  characterChatConversationId: z.string().nullish(),
  compactSide: z.enum(['left', 'right']).nullish(),
  extendedWidth: z.number().nullish(),
  extendedHeight: z.number().nullish(),
});
export type LoreFloaterSetting = z.infer<typeof LoreFloaterSetting>;

/**
 * `{}` becomes `{ loreFloaters: [] }`, but a null list is refused, since a default replaces only
 * undefined.
 */
export const FloaterSettings = z.object({ loreFloaters: z.array(LoreFloaterSetting).default([]) });
export type FloaterSettings = z.infer<typeof FloaterSettings>;

/** The appearance of the manuscript. It is stored unchecked, and readers replace invalid values. */
export interface NovelFormatSettings {
  fontFamily?: string;
  textSize?: string;
  lineHeight?: string;
  paragraphSpacing?: string;
  textIndent?: string;
  pageWidth?: string;
  textAlign?: string;
  sceneDivider?: string;
  cursorJumpPosition?: string;
  rememberCursorPosition?: boolean;
}

/**
 * `z.custom` without a check function accepts any value, so the two fields that use it are typed
 * but not validated here. The groups may be null or absent, the two booleans only absent.
 */
export const NovelPreferencesInput = z.object({
  novelId: z.string(),
  rememberViewPosition: z.boolean().optional(),
  outlineSidebarOpen: z.boolean().optional(),
  formatSettings: z.custom<NovelFormatSettings | null>().optional(),
  autoSummarySettings: AutoSummarySettings.nullish(),
  spellcheckSettings: z.custom<SpellcheckSettingsChange | null>().optional(),
  exportSettings: ExportSettings.nullish(),
  dialogueLineSettings: DialogueLineSettings.nullish(),
  floaterSettings: FloaterSettings.nullish(),
});
export type NovelPreferencesInput = z.input<typeof NovelPreferencesInput>;

/**
 * Later keys replace the spread ones. A partial `spellcheckSettings` such as `{ quoteStyle:
 * 'german' }` passes the input as it is, but here it also gets `locales: ['en-US']` and the other
 * defaults.
 */
export const NovelPreferences = z.object({
  ...NovelPreferencesInput.shape,
  rememberViewPosition: z.boolean(),
  spellcheckSettings: SpellcheckSettings.nullish(),
  createdAt: z.string().optional(),
  updatedAt: z.string().optional(),
});
export type NovelPreferences = z.infer<typeof NovelPreferences>;
