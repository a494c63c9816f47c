/*
 * Defines and checks prompts together with their inputs, messages and models, both for the
 * writer's own prompts and for those of the bundled library. Each part starts from a plain set of
 * fields without top-level defaults. The schema for creation adds defaults to some of them, the
 * patch is built from the plain set, and the stored form requires what a saved record must have.
 * Inputs, messages and models point to their prompt by `promptId`, and a prompt can also carry
 * them as nested lists.
 */
import { z } from 'zod';
import { chosenId, patchOf, stored } from './common';

export const PromptType = z.enum([
  'scene_beat_completion',
  'scene_summarization',
  'text_enhancement',
  'dialogue_line',
  'chat',
  'character_chat',
  /** A text that other prompts include. */
  'component',
]);
export type PromptType = z.infer<typeof PromptType>;

/** The context that a model needs for a request. */
export type PromptNeed = 'beat' | 'story' | 'scene' | 'passage' | 'speaker';

export const PromptCategory = z.enum(['default', 'tone', 'genre', 'editing', 'writing', 'general']);
export type PromptCategory = z.infer<typeof PromptCategory>;

export const PromptInputType = z.enum(['checkbox', 'custom_content', 'content_selection']);
export type PromptInputType = z.infer<typeof PromptInputType>;

export const PromptMessageRole = z.enum(['system', 'user', 'assistant']);
export type PromptMessageRole = z.infer<typeof PromptMessageRole>;

const ofPrompt = { promptId: z.string() };
/**
 * Shared by prompts and their inputs. The text is not trimmed, so a single space passes.
 */
const name = z.string().min(1, 'Name is required');

// Inputs

const inputFields = {
  position: z.int(),
  key: z.string().min(1).nullish(),
  name,
  description: z.string().nullish(),
  type: PromptInputType,
  required: z.boolean(),
  allowMultiple: z.boolean(),
  /** True for an input that is offered only in the dialog for long texts, not in the generation control. */
  showInTweakerOnly: z.boolean(),
  settings: z.unknown().optional(),
};

/**
 * The later keys replace the plain fields with ones that have defaults. `description` and `key`
 * get none, so they stay absent when they are not given.
 */
export const PromptInputPayload = z.object({
  ...ofPrompt,
  ...chosenId,
  ...inputFields,
  position: inputFields.position.default(0),
  required: inputFields.required.default(false),
  allowMultiple: inputFields.allowMultiple.default(false),
  showInTweakerOnly: inputFields.showInTweakerOnly.default(false),
});
export type PromptInputPayload = z.input<typeof PromptInputPayload>;

/**
 * Takes the plain fields, not the payload's shape, whose defaults could turn an omitted `required`
 * into false and so change a value that nobody has edited.
 */
export const PromptInputPatch = patchOf(inputFields);
export type PromptInputPatch = z.infer<typeof PromptInputPatch>;

/**
 * Keeps the payload's defaults, so a record without `position` is read with 0. The `id` comes last
 * so that it is required here.
 */
export const PromptInput = z.object({ ...PromptInputPayload.shape, id: z.string() });
export type PromptInput = z.infer<typeof PromptInput>;

// Messages

const messageFields = {
  position: z.int(),
  role: PromptMessageRole,
  /** Template text. */
  content: z.string(),
};

export const PromptMessagePayload = z.object({
  ...ofPrompt,
  ...chosenId,
  ...messageFields,
  position: messageFields.position.default(0),
});
export type PromptMessagePayload = z.input<typeof PromptMessagePayload>;

export const PromptMessagePatch = patchOf(messageFields);
export type PromptMessagePatch = z.infer<typeof PromptMessagePatch>;

export const PromptMessage = z.object({ ...PromptMessagePayload.shape, id: z.string() });
export type PromptMessage = z.infer<typeof PromptMessage>;

// Models

/** A setting that keeps its value while it is disabled. */
function switchable<Value extends z.ZodType>(value: Value) {
  // The range of the value is checked even while the setting is disabled: a temperature of 3 is
  // refused either way. The comparison with null lets 0 and false count as values, so `{ enabled:
  // true, value: false }` is valid for `streaming`. `{ value: 0.7 }` is read as disabled and keeps
  // 0.7, while `{ enabled: true }` fails with the error at `value`.
  return z
    .object({ enabled: z.boolean().default(false), value: value.nullish() })
    .refine((setting) => !setting.enabled || setting.value != null, {
      message: 'Value is required when enabled.',
      path: ['value'],
    });
}

const share = z.number().min(0).max(1);
const penalty = z.number().min(-2).max(2);
/**
 * Has no upper limit, unlike the two ranges above, whose bounds are themselves allowed.
 */
const fromZero = z.number().min(0);

/**
 * Every setting may be absent, so `{}` is valid. Unknown keys are dropped by the parse, so a
 * parameter that is not listed here survives only inside `custom`, whose values are not checked.
 */
export const ModelSettings = z
  .object({
    temperature: switchable(z.number().min(0).max(2)),
    topP: switchable(share),
    maxTokens: switchable(z.number().min(1)),
    frequencyPenalty: switchable(penalty),
    presencePenalty: switchable(penalty),
    minP: switchable(share),
    topK: switchable(fromZero),
    topA: switchable(share),
    repetitionPenalty: switchable(fromZero),
    streaming: switchable(z.boolean()),
    custom: z.record(z.string(), z.unknown()),
  })
  .partial();
/**
 * The form before parsing, in which `enabled` may be missing. Code that reads it must treat a
 * missing one as false.
 */
export type ModelSettings = z.input<typeof ModelSettings>;

const modelFields = {
  name: z.string().optional(),
  connectionId: z.string(),
  modelId: z.string().min(1).nullish(),
  position: z.int().optional(),
  settings: ModelSettings.optional(),
};

/**
 * Has no defaults for `name` and `position`, which `PromptModel` requires. Whoever stores the
 * input must supply them when they are absent.
 */
export const PromptModelInput = z.object({ ...ofPrompt, ...chosenId, ...modelFields });
export type PromptModelInput = z.input<typeof PromptModelInput>;

export const PromptModelPatch = patchOf(modelFields);
export type PromptModelPatch = z.input<typeof PromptModelPatch>;

export const PromptModelClone = z.object({ id: z.string(), name: z.string().optional() });
export type PromptModelClone = z.infer<typeof PromptModelClone>;

/**
 * Written out instead of derived from the input, because it is stricter: `modelId` may be null but
 * not absent, and never an empty string. Missing settings become `{}`.
 */
export const PromptModel = z.object({
  ...stored,
  ...ofPrompt,
  name: z.string(),
  connectionId: z.string(),
  modelId: z.string().min(1).nullable(),
  position: z.int(),
  settings: ModelSettings.default({}),
});
export type PromptModel = z.infer<typeof PromptModel>;

// Prompts

const promptFields = {
  name,
  description: z.string().nullish(),
  type: PromptType,
  nsfw: z.boolean(),
  libraryPromptId: z.string().nullish(),
  libraryPromptVersion: z.number().nullish(),
};

export const PromptPayload = z.object({
  ...chosenId,
  ...promptFields,
  type: PromptType.default('chat'),
  nsfw: promptFields.nsfw.default(false),
});
export type PromptPayload = z.input<typeof PromptPayload>;

/**
 * With the payload's fields instead, renaming a prompt could set its type back to 'chat'.
 */
export const PromptPatch = patchOf(promptFields);
export type PromptPatch = z.infer<typeof PromptPatch>;

/**
 * An absent list is valid and differs from an empty one, so readers must handle both. Lists that
 * are present are parsed item by item, with the defaults of their own schemas.
 */
export const Prompt = z.object({
  ...PromptPayload.shape,
  ...stored,
  inputs: z.array(PromptInput).optional(),
  messages: z.array(PromptMessage).optional(),
  models: z.array(PromptModel).optional(),
});
export type Prompt = z.infer<typeof Prompt>;

/** A prompt of the bundled library. Its inputs and messages have its id as `promptId`. */
export const LibraryPrompt = z.object({
  ...stored,
  libraryId: z.string(),
  name: z.string(),
  description: z.string().nullish(),
  type: PromptType,
  category: PromptCategory,
  nsfw: z.boolean().default(false),
  version: z.number(),
  changelog: z.string(),
  autoAdd: z.boolean().default(false),
  /** The library components that the prompt includes. */
  dependencies: z
    .array(z.object({ id: z.string(), name: z.string().nullish(), type: PromptType.optional() }))
    .optional(),
  inputs: z.array(PromptInput).optional(),
  messages: z.array(PromptMessage).optional(),
});
/**
 * The parsed form, in which `nsfw` and `autoAdd` are always set, even if the library data omits
 * them.
 */
export type LibraryPrompt = z.infer<typeof LibraryPrompt>;
