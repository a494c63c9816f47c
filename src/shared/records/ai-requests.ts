import { z } from 'zod';
import type { LlmMessage } from './generation';
import { ModelConfig, ReasoningEffort } from './models';

// What a page asks of a model beside the chat. A page sends the inputs' values by the inputs' ids.

const inputValues = z.record(z.string(), z.unknown());
const count = z.int().nullish();

const anyRequest = {
  promptId: z.string(),
  inputValues,
  /** Without one the prompt's own model runs, or else whatever the writer's connections offer first. */
  model: ModelConfig.nullish(),
  reasoningEffort: ReasoningEffort.optional(),
};

/** Prose for a beat; the same request asks for a preview or an estimate of it. */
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
  /** Of a text that is too long for one request: which part this is, and of how many. */
  segmentIndex: count,
  segmentCount: count,
};
const selection = z.literal('selection').optional();

/** A passage to be written anew: of a scene, a note, or a field of a lore entry. */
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
    /** The open novel: an entry of a series belongs to none of its own. */
    novelId: z.string().nullish(),
    scope: selection,
  }),
]);
export type TextEnhancementRequest = z.infer<typeof TextEnhancementRequest>;

/** The next thing that a character says. */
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
  /** What was written into the scene since the summary. */
  appliedProse: z.string().optional(),
  sceneProseContext: z.string().optional(),
  jobId: z.string().optional(),
  undoGroupId: z.string().optional(),
});
export type SceneSummaryRequest = z.infer<typeof SceneSummaryRequest>;

export interface SceneSummaryResult {
  summary: string;
}

/** A prompt as a model would get it. */
export interface PromptRenderResult {
  messages: LlmMessage[];
  /** Components that the prompt includes and that are nowhere. */
  missingComponents: string[];
  /** What is wrong with the messages, asked for by a preview only. */
  warnings: string[];
}
