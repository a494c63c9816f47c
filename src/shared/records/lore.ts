import { z } from 'zod';
import { chosenId, patchOf, stored } from './common';
import { textSave } from './text-edit';

const owner = { novelId: z.string().nullish(), seriesId: z.string().nullish() };
const storedLore = { ...stored, state: z.string() };
const name = z.string().min(1, 'Name is required');
const texts = z.array(z.string());

// Groups

const groupFields = { name, color: z.string().nullish(), tags: texts, ...owner };

export const LoreGroupInput = z.object({ ...groupFields, tags: texts.default([]) });
export type LoreGroupInput = z.input<typeof LoreGroupInput>;

export const LoreGroupPatch = z.object(groupFields).partial();
export type LoreGroupPatch = z.infer<typeof LoreGroupPatch>;

export const LoreGroup = z.object({ ...LoreGroupInput.shape, ...storedLore });
export type LoreGroup = z.infer<typeof LoreGroup>;

// Custom details

/** The types of entries, in the order of menus and lists. */
export const LoreEntryType = z.enum(['character', 'location', 'object', 'lore', 'subplot', 'other']);
export type LoreEntryType = z.infer<typeof LoreEntryType>;

export type LoreFieldType = 'text' | 'line' | 'dropdown' | 'lore_reference';

export const LoreAiContextMode = z.enum(['always', 'nsfw', 'never']);
export type LoreAiContextMode = z.infer<typeof LoreAiContextMode>;

const optionFields = {
  label: z.string().min(1, 'Label is required').optional(),
  color: z.string().nullish(),
  position: z.int().optional(),
};

export const LoreFieldSelectOptionInput = z.object({ ...optionFields, ...chosenId, loreFieldId: z.string() });
export type LoreFieldSelectOptionInput = z.infer<typeof LoreFieldSelectOptionInput>;

export const LoreFieldSelectOptionPatch = patchOf(optionFields);
export type LoreFieldSelectOptionPatch = z.infer<typeof LoreFieldSelectOptionPatch>;

export const LoreFieldSelectOption = z.object({
  id: z.string(),
  label: z.string().min(1),
  color: z.string().nullish(),
  position: z.int(),
  state: z.string(),
  loreFieldId: z.string(),
  createdAt: z.string().optional(),
  updatedAt: z.string().optional(),
});
export type LoreFieldSelectOption = z.infer<typeof LoreFieldSelectOption>;

const fieldFields = {
  name,
  type: z.string(),
  aiContext: LoreAiContextMode,
  showInList: z.boolean(),
  /** The types of entries that have this field. */
  collects: texts,
  ...owner,
};

export const LoreFieldInput = z.object({
  ...fieldFields,
  ...chosenId,
  aiContext: fieldFields.aiContext.default('always'),
  showInList: fieldFields.showInList.default(false),
  collects: texts.default([]),
});
export type LoreFieldInput = z.input<typeof LoreFieldInput>;

export const LoreFieldPatch = patchOf(fieldFields);
export type LoreFieldPatch = z.infer<typeof LoreFieldPatch>;

export const LoreField = z.object({
  ...LoreFieldInput.shape,
  ...storedLore,
  showInList: z
    .boolean()
    .nullish()
    .transform((shown) => shown ?? false),
  selectOptions: z.array(LoreFieldSelectOption).optional(),
});
export type LoreField = z.infer<typeof LoreField>;

/** The value of a custom detail of an entry. */
export type LoreFieldValueContent =
  | { textarea: { contents: string } }
  | { select: { values: string[] } }
  | { reference: { entryIds: string[] } }
  | null;

// Entries

/** The use of an entry in prompts: when it is mentioned ('visible'), always, never, or only when attached manually. */
export const LoreAiVisibility = z.enum(['visible', 'always', 'hidden', 'manual']);
export type LoreAiVisibility = z.infer<typeof LoreAiVisibility>;

const entryFields = {
  name: z.string().optional(),
  type: z.string().nullish(),
  color: z.string().nullish(),
  /** Rich text: the JSON of a document, or older HTML or plain text. */
  description: z.string().nullish(),
  notes: z.string().nullish(),
  aiVisibility: LoreAiVisibility,
  promptInclusions: texts,
  aliases: texts,
  tags: texts,
  ...owner,
  fields: z.record(z.string(), z.unknown()).optional(),
};

export const LoreEntryInput = z.object({
  ...entryFields,
  ...chosenId,
  aiVisibility: LoreAiVisibility.default('visible'),
  promptInclusions: texts.default([]),
  aliases: texts.default([]),
  tags: texts.default([]),
});
export type LoreEntryInput = z.input<typeof LoreEntryInput>;

export const LoreEntryPatch = z.object({
  /** `fields` replaces all custom details. `changedFields` and `removedFields` change only the given ones. */
  ...z.object(entryFields).partial().shape,
  changedFields: z.record(z.string(), z.unknown()).optional(),
  removedFields: texts.optional(),
  state: z.enum(['active', 'deleted', 'act_deleted', 'chapter_deleted', 'archived']).optional(),
  ...textSave,
});
export type LoreEntryPatch = z.infer<typeof LoreEntryPatch>;

export const LoreEntryFieldValue = z.object({
  id: z.string(),
  content: z.unknown(),
  loreFieldId: z.string(),
  loreField: z.object({ id: z.string(), name: z.string(), type: z.string() }),
});
export type LoreEntryFieldValue = z.infer<typeof LoreEntryFieldValue>;

export const LoreEntry = z.object({
  ...LoreEntryInput.shape,
  ...storedLore,
  loreEntriesToLoreFields: z.array(LoreEntryFieldValue).optional(),
  /** In the answer to a save, as for a note. */
  hasDisplacedText: z.boolean().optional(),
});
export type LoreEntry = z.infer<typeof LoreEntry>;

/** The short form of an entry for lists, menus and marks in a text. */
export interface LoreEntryOutline
  extends Pick<
    LoreEntry,
    'id' | 'name' | 'type' | 'color' | 'aiVisibility' | 'aliases' | 'tags' | 'state' | 'updatedAt'
  > {
  /** The beginning of the description as plain text. */
  description: string;
  /** The details that are shown in lists. */
  shownDetails: { fieldId: string; value: string; color?: string | null }[];
}

// Mentions

export const LoreMatchSourceType = z.enum(['manuscript', 'summary', 'lore_description', 'note']);
export type LoreMatchSourceType = z.infer<typeof LoreMatchSourceType>;

export const LoreMentionSyncInput = z.object({
  sourceType: LoreMatchSourceType,
  sourceId: z.string(),
  /** The text to search. Without it, the matches of the source are deleted. */
  text: z.string().nullish(),
  novelId: z.string(),
  sceneId: z.string().nullish(),
});
export type LoreMentionSyncInput = z.infer<typeof LoreMentionSyncInput>;
