/*
 * Lets a chat model list, read, create, update and delete custom lore fields. Lookups by id go
 * through findLoreField, which drops inactive fields, refuses those outside the active scope and
 * passes the rest through fieldForAi. Update and delete use requireLoreField, which turns a
 * missing field into an error, and they write only after their checks have passed.
 */
import { z } from 'zod';
import { isFieldKeptFromAi } from '#shared/kept-from-ai';
import { LoreAiContextMode, type LoreField } from '#shared/records/lore';
import { offeredAs } from '../offered-schema';
import { editingTool, hasChange, readingTool, requireConfirmation, type ToolCall } from '../tool';
import { fieldForAi, listScopeFields } from './details';
import { color, offeredColor } from './option-color';
import { assertInActiveScope, resolveLoreScope } from './scope';

const LoreFieldType = z.enum(['text', 'line', 'dropdown', 'lore_reference']);
const name = z.string().min(1, 'Name is required');

/**
 * Null stands for both an unknown id and a field that is not active, while a field of another
 * novel throws. The scope check runs on the stored field, before fieldForAi prepares what the
 * model gets.
 */
function findLoreField(call: ToolCall, id: string): LoreField | null {
  const field = call.loreFields.getOne(id);
  if (field?.state !== 'active') return null;
  assertInActiveScope(call, field, 'Lore field');
  return fieldForAi(field, call);
}

export function requireLoreField(call: ToolCall, id: string): LoreField {
  const field = findLoreField(call, id);
  if (!field) throw new Error('Lore field not found.');
  return field;
}

export const listLoreFields = readingTool({
  name: 'list_lore_fields',
  description: 'List the custom lore fields of the active novel and its series.',
  input: z.object({
    limit: z.int().min(1).max(500).default(200),
    collects: z.string().optional(),
  }),
  run({ limit, collects: entryType }, call) {
    // A field with an empty collects list fits every entry type. For 'character', fields with []
    // and ['character'] stay, and one with ['location'] goes.
    const fields = listScopeFields(call).filter(
      ({ collects }) => entryType === undefined || !collects.length || collects.includes(entryType),
    );
    // The limit counts after the filter, so fields for other entry types do not use it up.
    return { fields: fields.slice(0, limit) };
  },
});

export const getLoreField = readingTool({
  name: 'get_lore_field',
  description: 'Get one custom lore field with its options.',
  input: z.object({ id: z.string() }),
  run: ({ id }, call) => ({ field: findLoreField(call, id) }),
});

const NewOption = z.object({ label: z.string().min(1), color });

export const createLoreField = editingTool({
  name: 'create_lore_field',
  description: 'Create a custom lore field, a dropdown with its options.',
  input: z.object({
    name,
    type: LoreFieldType,
    collects: z.array(z.string()).default([]),
    aiContext: LoreAiContextMode.default('always'),
    showInList: z.boolean().default(false),
    scope: z.enum(['novel', 'series']).default('novel'),
    options: offeredAs(z.array(z.union([z.string().min(1), NewOption])).optional(), {
      type: 'array',
      items: { type: 'object', properties: { label: { type: 'string' }, color: offeredColor } },
    }),
  }),
  run({ scope, options, ...values }, call) {
    const owner = resolveLoreScope(call, scope);
    // An empty list is truthy, so it is refused for a text field too.
    if (options && values.type !== 'dropdown') throw new Error('Options are only valid for dropdown fields.');
    const { id: loreFieldId } = call.loreFields.create({ ...values, ...owner }, call.options);
    for (const option of options ?? []) {
      // The string 'Isle' becomes { label: 'Isle' } and keeps the null color below. An option with
      // its own color replaces that null, because it is spread later.
      const fields = typeof option === 'string' ? { label: option } : option;
      call.loreFieldSelectOptions.create({ color: null, ...fields, loreFieldId }, call.options);
    }
    return { field: call.loreFields.getOne(loreFieldId) };
  },
});

export const updateLoreField = editingTool({
  name: 'update_lore_field',
  description: 'Update a custom lore field.',
  input: z.object({
    id: z.string(),
    patch: offeredAs(
      z
        .object({
          name,
          type: LoreFieldType,
          collects: z.array(z.string()),
          aiContext: LoreAiContextMode,
          showInList: z.boolean(),
        })
        .partial()
        .refine(hasChange, 'At least one field to update is required.'),
      { type: 'object' },
    ),
    confirm: z.boolean().optional(),
  }),
  run({ id, patch, confirm }, call) {
    const stored = requireLoreField(call, id);
    const { name, type, aiContext } = stored;
    // Sending the mode that the field already has is no change, so it passes even for a field kept
    // from models.
    const changesVisibility = patch.aiContext !== undefined && patch.aiContext !== aiContext;
    if (changesVisibility && isFieldKeptFromAi(stored, !!call.isNsfw))
      throw new Error(
        `The writer keeps the lore field "${name}" from models, and only they can change that.`,
      );
    // Only a different type asks for confirm: 'line' sent for a line field passes.
    if (!confirm && patch.type && patch.type !== type)
      requireConfirmation('Changing a field type requires confirm=true.');
    // The updated record goes through fieldForAi as well, so the reply obeys the same limits as a
    // read.
    return { field: fieldForAi(call.loreFields.update(id, patch, call.options), call) };
  },
});

export const deleteLoreField = editingTool({
  name: 'delete_lore_field',
  description: 'Delete a custom lore field. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().optional() }),
  run({ id, confirm }, call) {
    // This comes before the lookup, so a call without confirm gets this error even for an unknown
    // id.
    if (!confirm) requireConfirmation('Deleting a lore field requires confirm=true.');
    // The name and type are read before the removal because the reply repeats them.
    const { name, type } = requireLoreField(call, id);
    call.loreFields.remove(id, call.options);
    return { deleted: { id, name, type } };
  },
});
