import { inArray } from 'drizzle-orm';
import { z } from 'zod';
import { isEntryKeptFromAi, isFieldKeptFromAi } from '#shared/kept-from-ai';
import type { LoreField, LoreFieldValueContent } from '#shared/records/lore';
import { loreEntriesTable } from '../../../storage/schema';
import { detailId, rewriteKnownText } from '../known-texts';
import type { EditingCall, ToolCall } from '../tool';
import { assertInActiveScope, seriesOfNovel } from './scope';

const valueFields = {
  value: z.string().nullish(),
  entryIds: z.array(z.string()).optional(),
  optionId: z.string().optional(),
  optionLabel: z.string().optional(),
  createOptionIfMissing: z.boolean().optional(),
};

const nameFields = { fieldId: z.string().optional(), fieldName: z.string().optional() };
const isNamed = ({ fieldId, fieldName }: { fieldId?: string; fieldName?: string }) =>
  !!(fieldId || fieldName);
const missingName = 'fieldId or fieldName is required.';

/** A new value for a custom detail. */
export const LoreDetailInput = z.object({ ...nameFields, ...valueFields }).refine(isNamed, missingName);
export type LoreDetailInput = z.output<typeof LoreDetailInput>;

/** The same in the parameter `customDetails`, where `key` is the name of the detail. */
export const LoreCustomDetailInput = z.object({ key: z.string(), ...valueFields });
export type LoreCustomDetailInput = z.output<typeof LoreCustomDetailInput>;

export const LoreFieldName = z.object(nameFields).refine(isNamed, missingName);
export type LoreFieldName = z.output<typeof LoreFieldName>;

/** A custom detail as a model may know it. One that the writer keeps from it has a name, but no options. */
export const fieldForAi = (field: LoreField, { isNsfw = false }: ToolCall): LoreField =>
  isFieldKeptFromAi(field, isNsfw) ? { ...field, selectOptions: [] } : field;

export function listScopeFields(call: ToolCall): LoreField[] {
  const filter = { novelId: call.novelId, seriesId: seriesOfNovel(call) ?? undefined };
  const { data } = call.loreFields.list({ perPage: 500, sort: { field: 'name', order: 'ASC' }, filter });
  return data.map((field) => fieldForAi(field, call));
}

const sameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

export function resolveLoreDetailField(
  fields: LoreField[],
  { fieldId, fieldName }: LoreFieldName,
  isNsfw = false,
): LoreField {
  const field = fields.find(({ id }) => id === fieldId) ?? findByName(fields, fieldName);
  if (!field) throw new Error(`Lore field not found: ${fieldName ?? fieldId}`);
  if (isFieldKeptFromAi(field, isNsfw))
    throw new Error(`The writer keeps the lore field "${field.name}" to themselves.`);
  return field;
}

function findByName(fields: LoreField[], wantedName: string | undefined): LoreField | undefined {
  const found = wantedName === undefined ? [] : fields.filter(({ name }) => sameName(name, wantedName));
  if (found.length > 1) throw new Error(`Ambiguous field name "${wantedName}".`);
  return found[0];
}

type Details = Record<string, LoreFieldValueContent>;

/** Returns the stored details with the new values. `entryId` is missing for an entry that is still being created. */
export function setLoreDetails(
  call: EditingCall,
  fields: LoreField[],
  stored: Details,
  inputs: LoreDetailInput[],
  entryId?: string,
): Details {
  const details = { ...stored };
  for (const input of inputs) {
    const field = resolveLoreDetailField(fields, input, call.isNsfw);
    const id = entryId && detailId(entryId, field.id);
    details[field.id] = buildLoreDetailValue(call, field, input, details[field.id], id);
  }
  return details;
}

/** The parameters that can contain the new value of a detail, by its type. Texts have only `value`. */
const valueParameters: Record<string, (keyof LoreDetailInput)[]> = {
  dropdown: ['value', 'optionId', 'optionLabel'],
  lore_reference: ['value', 'entryIds'],
};

function buildLoreDetailValue(
  call: EditingCall,
  field: LoreField,
  input: LoreDetailInput,
  stored: LoreFieldValueContent | undefined,
  id: string | undefined,
): LoreFieldValueContent {
  // A model may have misnamed the parameter. Without this, the writer's value would be removed.
  const parameters = valueParameters[field.type] ?? ['value'];
  if (parameters.every((name) => input[name] === undefined))
    throw new Error(`"${field.name}" needs a new value. Pass an empty text to remove the present one.`);
  const { value, entryIds } = input;
  if (field.type === 'dropdown') {
    const optionId = chooseOption(call, field, input);
    return optionId ? { select: { values: [optionId] } } : null;
  }
  if (field.type === 'lore_reference') {
    if (!entryIds?.length) {
      if (value) throw new Error(`"${field.name}" takes the ids of lore entries as entryIds.`);
      return null;
    }
    assertReferencedLoreEntries(call, entryIds);
    return { reference: { entryIds } };
  }
  if (field.type === 'line') return value == null ? null : { textarea: { contents: value } };
  const before = stored && 'textarea' in stored ? stored.textarea.contents : null;
  const contents = changeRichText(call, { id, stored: before }, value ?? null);
  return contents === null ? null : { textarea: { contents } };
}

/** Applies a model's Markdown to stored rich text. With the text's id, changes that the model has not read yet stay. */
export function changeRichText(
  call: EditingCall,
  { id, stored = null }: { id?: string; stored?: string | null },
  text: string | null,
): string | null {
  const after = rewriteKnownText(call, { id, stored, format: 'markdown' }, text);
  return after && JSON.stringify(after);
}

/**
 * Finds the option that a model has chosen. It may give the label as the value, since it reads options like that, and
 * empty texts for the other parameters.
 */
function chooseOption(
  call: EditingCall,
  field: LoreField,
  { optionId, optionLabel, value, createOptionIfMissing }: LoreDetailInput,
): string | null {
  const wantedLabel = optionLabel || value;
  if (!optionId && !wantedLabel) return null;
  const { selectOptions: options = [] } = field;
  const chosen = options.find(({ id, label }) =>
    optionId ? id === optionId : sameName(label, wantedLabel!),
  );
  if (chosen) return chosen.id;
  if (optionId || !createOptionIfMissing)
    throw new Error(`Dropdown option not found: ${optionId || wantedLabel}`);
  const values = { loreFieldId: field.id, label: wantedLabel! };
  const created = call.loreFieldSelectOptions.create(values, call.options);
  // The next detail of the same call may choose the new option.
  options.push(created);
  return created.id;
}

function assertReferencedLoreEntries(call: ToolCall, ids: string[]): void {
  const entries = call.db.select().from(loreEntriesTable).where(inArray(loreEntriesTable.id, ids)).all();
  const foundIds = new Set(entries.map(({ id }) => id));
  const missing = ids.filter((id) => !foundIds.has(id));
  if (missing.length) throw new Error(`Referenced lore entry not found: ${missing.join(', ')}`);
  for (const entry of entries) {
    if (isEntryKeptFromAi(entry)) throw new Error(`Lore entry is hidden and cannot be accessed: ${entry.id}`);
    assertInActiveScope(call, entry, 'Lore entry');
  }
}
