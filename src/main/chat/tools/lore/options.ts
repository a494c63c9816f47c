/*
 * Creates, updates, deletes and reorders the options of dropdown fields for a chat model. Each
 * tool resolves the field that owns the options through requireLoreField before it writes, so the
 * limits on scope and visibility that hold for fields hold for their options too.
 */
import { z } from 'zod';
import { editingTool, hasChange, requireConfirmation, type ToolCall } from '../tool';
import { requireLoreField } from './fields';
import { color } from './option-color';

const label = z.string().min(1, 'Label is required');

function requireDropdown(call: ToolCall, fieldId: string) {
  const field = requireLoreField(call, fieldId);
  if (field.type !== 'dropdown') throw new Error('Lore field is not a dropdown.');
  return field;
}

/**
 * The id alone does not tell which novel an option belongs to, so its field is resolved as well,
 * which throws for a field of another novel. An option that is absent from the field as the model
 * sees it counts as not found.
 */
function requireOption(call: ToolCall, id: string) {
  const option = call.loreFieldSelectOptions.getOne(id);
  // A field that the writer keeps from models has no options for them.
  const isKnown =
    option && requireLoreField(call, option.loreFieldId).selectOptions?.some((one) => one.id === id);
  if (!isKnown) throw new Error('Lore field option not found.');
  return option;
}

export const createLoreFieldOption = editingTool({
  name: 'create_lore_field_option',
  description: 'Add an option to a dropdown field.',
  input: z.object({ loreFieldId: z.string(), label: label.optional(), color }),
  // A color that is left out is stored as null.
  run({ loreFieldId, label, color = null }, call) {
    requireDropdown(call, loreFieldId);
    const values = { loreFieldId, label, color };
    return { option: call.loreFieldSelectOptions.create(values, call.options) };
  },
});

export const updateLoreFieldOption = editingTool({
  name: 'update_lore_field_option',
  description: 'Update an option of a dropdown field.',
  input: z.object({
    id: z.string(),
    patch: z
      .object({ label: label.optional(), color, position: z.int().optional() })
      .refine(hasChange, 'At least one field to update is required.'),
  }),
  run({ id, patch }, call) {
    // Called only for its checks; the update itself needs nothing but the id.
    requireOption(call, id);
    return { option: call.loreFieldSelectOptions.update(id, patch, call.options) };
  },
});

export const deleteLoreFieldOption = editingTool({
  name: 'delete_lore_field_option',
  description: 'Delete an option of a dropdown field. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().optional() }),
  run({ id, confirm }, call) {
    // Asked before the lookup, so even an unknown id gets this error first.
    if (!confirm) requireConfirmation('Deleting a lore field option requires confirm=true.');
    // The label is read before the removal because the reply repeats it.
    const { label } = requireOption(call, id);
    call.loreFieldSelectOptions.remove(id, call.options);
    return { deleted: { id, label } };
  },
});

export const reorderLoreFieldOptions = editingTool({
  name: 'reorder_lore_field_options',
  description: 'Reorder the options of a dropdown field.',
  input: z.object({ loreFieldId: z.string(), optionIds: z.array(z.string()).min(1) }),
  run({ loreFieldId, optionIds }, call) {
    // Only the field is checked here; the ids are passed on as given.
    requireDropdown(call, loreFieldId);
    return call.loreFields.reorderOptions(loreFieldId, optionIds, call.options);
  },
});
