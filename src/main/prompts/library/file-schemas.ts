import { z } from 'zod';
import { PromptCategory, PromptInputType, PromptMessageRole, PromptType } from '#shared/records/prompts';

/** Schemas of the files in the prompt library. */

const filled = z.string().min(1);

export const PromptLibraryManifest = z.object({
  schemaVersion: z.int(),
  defaultLocale: filled,
  locales: z.array(filled).min(1),
  /** Library ids, each of which is a folder under `prompts`. */
  prompts: z.array(filled),
});

export const LibraryPromptInputMeta = z.object({
  key: filled,
  type: PromptInputType,
  required: z.boolean().default(false),
  allowMultiple: z.boolean().default(false),
  showInTweakerOnly: z.boolean().default(false),
  settings: z.unknown().optional(),
});
export type LibraryPromptInputMeta = z.infer<typeof LibraryPromptInputMeta>;

export const LibraryPromptMeta = z.object({
  schemaVersion: z.int(),
  libraryId: filled,
  type: PromptType,
  category: PromptCategory,
  nsfw: z.boolean().default(false),
  /** A higher version makes every installation load the library again. */
  version: z.int().default(1),
  changelog: z.string().default(''),
  /** Every writer gets a copy of the prompt at the first start. */
  autoAdd: z.boolean().default(false),
  /** The components that the prompt includes. */
  dependencies: z.array(filled).default([]),
  inputs: z.array(LibraryPromptInputMeta).default([]),
});

export const LibraryPromptLocale = z.object({
  name: filled,
  description: z.string().nullish(),
  inputs: z
    .record(
      z.string(),
      z.object({
        label: filled,
        description: z.string().nullish(),
        options: z.record(z.string(), z.string()).default({}),
      }),
    )
    .default({}),
  messages: z.array(z.object({ role: PromptMessageRole, file: filled })),
});
export type LibraryPromptLocale = z.infer<typeof LibraryPromptLocale>;
