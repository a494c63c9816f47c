/*
 * Defines the tools with which a model creates, changes and deletes lore entries. The three
 * updating tools share changeLoreEntry, which asks for confirmation where needed, turns the
 * parameters into one patch and stores it. New descriptions and text details go through the known
 * texts on the way, so that the writer's changes are merged in. Created and updated entries are
 * read again for the answer. The batch tool gives each update its own transaction, known texts and
 * follow-up work, so that a failure stays with its update.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { richTextToMarkdown } from '#shared/documents/index';
import { richTextForAi } from '#shared/kept-from-ai';
import {
  LoreAiVisibility,
  type LoreEntryPatch,
  LoreEntryType,
  type LoreFieldValueContent,
} from '#shared/records/lore';
import { loreEntriesToLoreFields as valuesTable } from '../../../storage/schema';
import { inSlices } from '../../../storage/slices';
import { KnownTexts } from '../known-texts';
import { offeredAs } from '../offered-schema';
import { refuseMixedEmptying } from '../texts';
import { batchTool, type EditingCall, editingTool, hasChange, requireConfirmation } from '../tool';
import { describeLoreEntry, readLore, readLoreEntry } from './described-lore';
import {
  changeRichText,
  LoreCustomDetailInput,
  LoreDetailInput,
  LoreFieldName,
  listScopeFields,
  resolveLoreDetailField,
  setLoreDetails,
} from './details';
import { requireLoreEntry, resolveLoreScope } from './scope';

const texts = z.array(z.string());

export const createLoreEntry = editingTool({
  name: 'create_lore_entry',
  description: 'Create a lore entry in the active novel or in its series.',
  input: z.strictObject({
    name: z.string().optional(),
    description: z.string().nullish(),
    type: LoreEntryType.default('other'),
    aliases: texts.optional(),
    tags: texts.optional(),
    aiVisibility: LoreAiVisibility.optional(),
    scope: z.enum(['novel', 'series']).default('novel'),
    details: z.array(LoreDetailInput).optional(),
  }),
  run({ scope, details = [], description, ...values }, call) {
    const owner = resolveLoreScope(call, scope);
    const scopeFields = listScopeFields(call);
    // An entry of the series takes just the details defined for that series, one of the novel any
    // detail in scope. setLoreDetails looks details up in this list and throws for others.
    const ownFields = owner.seriesId
      ? scopeFields.filter(({ seriesId }) => seriesId === owner.seriesId)
      : scopeFields;
    const fields = setLoreDetails(call, ownFields, {}, details);
    const entry = {
      ...values,
      ...owner,
      description: description == null ? description : changeRichText(call, {}, description),
      fields,
    };
    const { id } = call.loreEntries.create(entry, call.options);
    return { loreEntry: readLoreEntry(call, id, 'Lore entry not found after creation.') };
  },
});

/**
 * A bare string or null replaces the description, as an object without `mode` does: "Ann rows."
 * means the same as an object with that `value`.
 */
const LoreDescriptionPatch = z.union([
  z.string(),
  z.null(),
  z.object({ mode: z.enum(['replace', 'append', 'prepend']).optional(), value: z.string().nullable() }),
]);
type LoreDescriptionPatch = z.output<typeof LoreDescriptionPatch>;

const LoreListPatch = z.strictObject({
  set: texts.optional(),
  add: texts.optional(),
  remove: texts.optional(),
});
type LoreListPatch = z.output<typeof LoreListPatch>;

const anyObject = { type: 'object' };
const missingAfterUpdate = 'Lore entry not found after update.';

const changeFields = {
  patch: offeredAs(
    z
      .strictObject({
        name: z.string().optional(),
        type: LoreEntryType.nullish(),
        description: LoreDescriptionPatch.optional(),
        aiVisibility: LoreAiVisibility.optional(),
        customDetails: z.array(LoreCustomDetailInput).optional(),
      })
      .optional(),
    anyObject,
  ),
  aliases: offeredAs(LoreListPatch.optional(), anyObject),
  tags: offeredAs(LoreListPatch.optional(), anyObject),
  details: offeredAs(
    z
      .strictObject({ set: z.array(LoreDetailInput).optional(), clear: z.array(LoreFieldName).optional() })
      .optional(),
    anyObject,
  ),
  customDetails: z.array(LoreCustomDetailInput).optional(),
};
type LoreEntryChange = z.output<z.ZodObject<typeof changeFields>> & { id: string };

/**
 * Collects the custom details, which models may pass in three places. If two set the same detail, the last one counts.
 */
function detailsOf({ patch, details, customDetails = [] }: LoreEntryChange) {
  // setLoreDetails applies the values one after the other, so this order decides which one counts:
  // `details.set`, then `patch.customDetails`, then the outer `customDetails`. With "calm" in the
  // first and "grim" in the last for the same line, "grim" is stored.
  const named = [...(patch?.customDetails ?? []), ...customDetails];
  const set = [...(details?.set ?? []), ...named.map(({ key, ...value }) => ({ fieldName: key, ...value }))];
  return { set, clear: details?.clear ?? [] };
}

/**
 * Changes one entry, or throws before the update is stored. By then, the new texts may already be
 * in `call.changedTexts`, so a caller that goes on after an error has to pass texts that it can
 * drop, as the batch tool does.
 */
function changeLoreEntry(call: EditingCall, change: LoreEntryChange, confirm = false): void {
  const { id, patch: { customDetails: _, description, ...values } = {}, aliases, tags } = change;
  const entry = requireLoreEntry(call, id);
  const { set, clear } = detailsOf(change);
  // Repeating the present type is no change and needs no confirmation.
  const changesType = !!values.type && values.type !== entry.type;
  if (!confirm && (changesType || clear.length))
    requireConfirmation('This update changes type or removes custom details.');

  const patch: LoreEntryPatch = {
    ...values,
    description: changeDescription(call, entry, description),
    aliases: changeList(entry.aliases, aliases),
    tags: changeList(entry.tags, tags),
    fields: set.length || clear.length ? changeDetails(call, id, set, clear) : undefined,
  };
  if (Object.values(patch).every((value) => value === undefined)) throw new Error('No updates provided.');
  // The last alias, tag or detail may be removed by its name beside other changes.
  refuseMixedEmptying(entry, {
    ...patch,
    aliases: patch.aliases?.length ? patch.aliases : aliases?.set,
    tags: patch.tags?.length ? patch.tags : tags?.set,
    fields: set.length ? set : undefined,
  });
  call.loreEntries.update(id, patch, call.options);
  // This function stays synchronous, since the batch tool runs it inside a transaction. The work
  // on mentions is therefore handed on instead of awaited.
  call.afterwards(call.loreEntries.whenMentionsUpdated);
}

/** Returns undefined when the description stays unchanged. */
function changeDescription(
  call: EditingCall,
  { id, description: stored }: { id: string; description: string | null },
  patch: LoreDescriptionPatch | undefined,
): string | null | undefined {
  if (patch === undefined) return;
  // Null is an object to `typeof`, so the second check is needed to treat it as a value: it
  // becomes a replacement with null, which empties the description.
  const { mode = 'replace', value } =
    typeof patch === 'object' && patch ? patch : { value: patch as string | null };
  // Appending or prepending nothing leaves the description alone. If it was the only change, the
  // patch has no values and changeLoreEntry throws "No updates provided."
  if (mode !== 'replace' && !value) return;
  if (mode === 'replace') return changeRichText(call, { id, stored }, value);
  const present = richTextToMarkdown(richTextForAi(stored));
  const text = mode === 'append' ? present + value : prependMarkdown(present, value!);
  // The text contains the latest changes already, so there is nothing to merge.
  const changed = changeRichText(call, { stored }, text);
  // Without an id, changeRichText has not remembered the result. It is done here, or the next
  // merge in this reply would start from an older version.
  call.changedTexts.remember(id, changed);
  return changed;
}

/** Inserts the text after the Markdown prefix of the first line, so that a heading or a list item stays one. */
function prependMarkdown(markdown: string, text: string): string {
  // For "# Ann" and the text "Old ", the prefix "# " moves to the front: "# Old Ann". In a longer
  // text it goes before the last line, so "Intro.\n\nOld " gives "Intro.\n\n# Old Ann". The
  // pattern also matches an empty prefix, so `exec` finds a match in any text.
  const [prefix] = /^(?:(?:#{1,3}|[-*>]|\d+\.) +)*/.exec(markdown)!;
  const lastLine = text.lastIndexOf('\n') + 1;
  return text.slice(0, lastLine) + prefix + text.slice(lastLine) + markdown.slice(prefix.length);
}

function changeList(stored: string[], patch: LoreListPatch | undefined): string[] | undefined {
  if (!patch) return;
  const { set, add = [], remove = [] } = patch;
  // `set` wins over the other two. Otherwise `remove` comes last: from a and b, adding b and c and
  // removing a gives b and c. A text in both `add` and `remove` ends up removed.
  return set ?? [...new Set([...stored, ...add])].filter((text) => !remove.includes(text));
}

/** Returns all details of the entry, also those hidden from the model, because they are always stored together. */
function changeDetails(call: EditingCall, entryId: string, set: LoreDetailInput[], clear: LoreFieldName[]) {
  const rows = call.db.select().from(valuesTable).where(eq(valuesTable.loreEntryId, entryId)).all();
  const stored: Record<string, LoreFieldValueContent> = Object.fromEntries(
    rows.map(({ loreFieldId, content }) => [loreFieldId, content]),
  );
  const fields = listScopeFields(call);
  // Hidden sections stay, because the model did not see them. A detail without any becomes null, and is deleted.
  const emptied = clear.map((name) => ({ ...name, value: null }));
  // Clearing comes before setting, so a detail named in both ends up with its new value. The null
  // in `emptied` matters: buildLoreDetailValue refuses undefined as a missing value, but takes
  // null as the wish to empty the detail.
  const cleared = setLoreDetails(call, fields, stored, emptied, entryId);
  for (const name of clear) {
    const { id } = resolveLoreDetailField(fields, name, call.isNsfw);
    if (cleared[id] === null) delete cleared[id];
  }
  return setLoreDetails(call, fields, cleared, set, entryId);
}

export const updateLoreEntry = editingTool({
  name: 'update_lore_entry',
  description: 'Update a lore entry: its fields, description, aliases, tags and custom details.',
  input: z
    .strictObject({ id: z.string(), ...changeFields, confirm: z.boolean().optional() })
    .refine(hasChange, 'At least one update field is required.'),
  run({ confirm, ...change }, call) {
    changeLoreEntry(call, change, confirm);
    return { loreEntry: readLoreEntry(call, change.id, missingAfterUpdate) };
  },
});

export const deleteLoreEntry = editingTool({
  name: 'delete_lore_entry',
  description: 'Delete a lore entry. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().optional() }),
  // Without `confirm` nothing is named as deleted, because `run` then stops at the confirmation.
  deletedIds: ({ id, confirm }) => (confirm ? [id] : []),
  run({ id, confirm }, call) {
    if (!confirm) requireConfirmation('Deleting a lore entry requires confirm=true.');
    const { name, type } = requireLoreEntry(call, id);
    call.loreEntries.remove(id, call.options);
    return { deleted: { id, name, type } };
  },
});

export const setLoreEntryDetails = editingTool({
  name: 'set_lore_entry_details',
  description: 'Set or clear custom details of a lore entry.',
  input: z.object({
    entryId: z.string(),
    details: z.array(LoreDetailInput).min(1),
    clear: texts.optional(),
    confirm: z.boolean().optional(),
  }),
  run({ entryId, details, clear = [], confirm }, call) {
    // Each text is the id or the name of a detail.
    const cleared = clear.map((text) => ({ fieldId: text, fieldName: text }));
    // A detail whose id equals the text is preferred to one whose name does. If anything is to be
    // cleared, changeLoreEntry asks for confirmation.
    changeLoreEntry(call, { id: entryId, details: { set: details, clear: cleared } }, confirm);
    return { loreEntry: readLoreEntry(call, entryId, missingAfterUpdate) };
  },
});

export const batchUpdateLoreEntries = batchTool({
  name: 'batch_update_lore_entries',
  description: 'Update several lore entries. One that fails is left as it was, and the others go on.',
  input: z.strictObject({
    updates: z.array(z.strictObject({ id: z.string(), ...changeFields })).min(1),
    confirm: z.boolean().optional(),
  }),
  async run({ updates, confirm }, call) {
    // The batch asks once, before it stores anything. The entries are not read yet, so a given
    // type counts as destructive even if the entry already has it.
    const isDestructive = updates.some(({ patch, details }) => patch?.type || details?.clear?.length);
    if (!confirm && isDestructive)
      requireConfirmation('Batch updates include destructive changes. Set confirm=true to proceed.');
    /** The error of each update; null if it has succeeded. */
    const failures: (string | null)[] = [];
    await inSlices(updates, (change) => {
      // Outside the `try`, so that an abort ends the whole batch instead of counting as the
      // failure of one update.
      call.abortSignal?.throwIfAborted();
      const following: (() => Promise<unknown>)[] = [];
      // These texts and the work in `following` reach the call only after the transaction has
      // succeeded. Otherwise the model would count as knowing a text that was rolled back.
      const changedTexts = new KnownTexts(call.changedTexts);
      const afterwards = (work: () => Promise<unknown>) => void following.push(work);
      try {
        call.db.transaction(() => changeLoreEntry({ ...call, changedTexts, afterwards }, change, confirm));
        changedTexts.commit();
        following.forEach(call.afterwards);
        failures.push(null);
      } catch (error) {
        failures.push((error as Error).message);
      }
    });
    const ids = updates.map(({ id }) => id);
    // The lore is read once, after the last update. If an id occurs twice and both updates
    // succeed, both results show the final entry.
    const lore = readLore(
      call,
      ids.filter((_, index) => failures[index] === null),
    );
    const results = ids.map((id, index) => {
      const entry = lore.entries.find((entry) => entry.id === id);
      // An update that succeeded still becomes an error if its entry can't be read afterwards. The
      // check against null below keeps an error with an empty message an error.
      const error = failures[index] ?? (entry ? null : missingAfterUpdate);
      if (error !== null) return { id, status: 'error', error };
      return { id, status: 'updated', loreEntry: describeLoreEntry(call, entry!, lore) };
    });
    return { results };
  },
});
