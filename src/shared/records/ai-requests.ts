import { z } from 'zod';
import type { LlmMessage } from './generation';
import { ModelConfig, ReasoningEffort } from './models';

// Requests to models outside of chats. Values of inputs are sent by the input's id.

const inputValues = z.record(z.string(), z.unknown());
const count = z.int().nullish();

const anyRequest = {
  promptId: z.string(),
  inputValues,
  /** The chosen model. Without one, the prompt's own model or the first usable connection is taken. */
  model: ModelConfig.nullish(),
  reasoningEffort: ReasoningEffort.optional(),
};

/** Prose for a beat. Previews and estimates use the same request. */
export const ProseGenerationRequest = z.object({
  ...anyRequest,
  sceneId: z.string(),
  beatNodeId: z.string(),
});
export type ProseGenerationRequest = z.infer<typeof ProseGenerationRequest>;

const anyRewrite = {
  ...anyRequest,
  sourceText: z.string(),
  sourceMarkdown: z.string().optional(),
  instruction: z.string().nullish(),
  /** The part of a text that is too long for one request, and the number of parts. */
  segmentIndex: count,
  segmentCount: count,
};
const selection = z.literal('selection').optional();

/** The rewriting of a passage in a scene, a note, or a field of a lore entry. */
export const TextEnhancementRequest = z.discriminatedUnion('targetType', [
  z.object({
    ...anyRewrite,
    targetType: z.literal('scene'),
    sceneId: z.string(),
    scope: z.enum(['selection', 'scene']).optional(),
  }),
  z.object({ ...anyRewrite, targetType: z.literal('note'), noteId: z.string(), scope: selection }),
  z.object({
    ...anyRewrite,
    targetType: z.literal('loreEntry'),
    loreEntryId: z.string(),
    fieldKind: z.enum(['description', 'custom_text']),
    fieldId: z.string().optional(),
    fieldLabel: z.string().nullish(),
    /** The open novel, which is needed for entries that belong to a series. */
    novelId: z.string().nullish(),
    scope: selection,
  }),
]);
export type TextEnhancementRequest = z.infer<typeof TextEnhancementRequest>;

/** A request for the next line of a character. */
export const DialogueLineRequest = z.object({
  ...anyRequest,
  inputValues: inputValues.default({}),
  sceneId: z.string(),
  loreEntryId: z.string(),
  textBeforeCursor: z.string(),
  textAfterCursor: z.string(),
});
export type DialogueLineRequest = z.input<typeof DialogueLineRequest>;

export const SceneSummaryRequest = z.object({
  ...anyRequest,
  inputValues: inputValues.optional(),
  sceneId: z.string(),
  mode: z.enum(['regenerate', 'update']).optional(),
  existingSummary: z.string().nullish(),
  /** The text that was added to the scene since the last summary. */
  appliedProse: z.string().optional(),
  jobId: z.string().optional(),
  undoGroupId: z.string().optional(),
});
export type SceneSummaryRequest = z.infer<typeof SceneSummaryRequest>;

export interface SceneSummaryResult {
  summary: string;
}

/** A rendered prompt. */
export interface PromptRenderResult {
  messages: LlmMessage[];
  /** Included components that do not exist. */
  missingComponents: string[];
  /** Problems in the messages. Only previews ask for them. */
  warnings: string[];
}
