/*
 * Creates, updates and deletes notes of the active novel on behalf of the chat model. Input is
 * checked by the schema, turned into stored values and written through call.notes with
 * call.options. Create and update then remember the written content under the note's id. Update
 * and delete first look the ids up with findNotes, so a note of another novel counts as not found.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { z } from 'zod';
import { notesTable } from '../../../storage/schema';
import { offeredAs } from '../offered-schema';
import { readChangedText, readNewText } from '../texts';
import { type EditingCall, editingTool, hasChange, requireConfirmation } from '../tool';

/**
 * Shared by create and update. Nullish fields keep "not given" (undefined) apart from "cleared"
 * (null). The content is accepted as unknown here, although models are shown an object, and is
 * examined when the text is read.
 */
const noteFields = {
  name: z.string().nullish(),
  content: offeredAs(z.unknown().optional(), { type: 'object' }),
  contentText: z.string().nullish(),
  favourite: z.boolean().nullish(),
};
type NoteFields = z.output<z.ZodObject<typeof noteFields>>;

function readNote({ name, favourite }: NoteFields) {
  // Trims a given name and turns a blank one into null: '  Plot ' becomes 'Plot' and ' ' becomes
  // null. An undefined name stays undefined, so an update can tell it from a cleared one.
  return { name: typeof name === 'string' ? name.trim() || null : name, favourite };
}

export const createNote = editingTool({
  name: 'create_note',
  description: 'Create a note in the current novel, from plain text or from rich-text document JSON.',
  input: z.object(noteFields),
  run(fields, call) {
    const content = readNewText({ document: fields.content, text: fields.contentText }, 'plain');
    const note = call.notes.create({ ...readNote(fields), content, novelId: call.novelId }, call.options);
    call.knownTexts.remember(note.id, note.content);
    return { note };
  },
});

export const updateNote = editingTool({
  name: 'update_note',
  description: 'Update a note in the current novel, from plain text or from rich-text document JSON.',
  input: z
    .object({ id: z.string(), ...noteFields })
    .refine(hasChange, 'At least one field to update is required.'),
  run({ id, ...fields }, call) {
    // findNotes returns notes in any state, so the state is filtered here. Deleting has no such
    // filter.
    const [stored] = findNotes(call, [id]).filter(({ state }) => state === 'active');
    if (!stored) throw new Error('Note not found for the active novel.');
    const { content: document, contentText: text, ...otherFields } = fields;
    // The stored note goes along because the new content may depend on it: hidden sections survive
    // a change of the text.
    const content = readChangedText(call, stored, { ...otherFields, document, text }, 'plain');
    const note = call.notes.update(id, { ...readNote(fields), content }, call.options);
    call.knownTexts.remember(note.id, note.content);
    return { note };
  },
});

const MAX_NOTES = 50;

export const deleteNotes = editingTool({
  name: 'delete_notes',
  description: 'Delete notes by id.',
  input: z
    .object({
      id: z.string().optional(),
      ids: z.array(z.string()).max(MAX_NOTES).optional(),
      confirm: z.boolean().optional(),
    })
    .refine(({ id, ids }) => id !== undefined || ids?.length, 'id or ids is required.'),
  // The registry asks for these ids before the tool runs and hands them to savePages. Without
  // confirmation nothing will be deleted, so the list is empty.
  deletedIds: ({ confirm, ...input }) => (confirm ? idsIn(input) : []),
  run({ confirm, ...input }, call) {
    // Throws, so nothing below runs without confirm, not even the lookup of the ids.
    if (!confirm) requireConfirmation('Deleting notes requires confirm=true.');
    const noteIds = idsIn(input);
    // The schema limits ids alone, and id can add one more: 'a' beside 50 other ids makes 51.
    // Counting after the merge means repeated ids count once.
    if (noteIds.length > MAX_NOTES)
      throw new Error(`Too many note ids provided. Maximum allowed is ${MAX_NOTES}.`);
    // All ids are looked up before the first removal, so one missing id refuses the call while
    // every note is still there.
    const foundIds = new Set(findNotes(call, noteIds).map((note) => note.id));
    const missing = noteIds.filter((noteId) => !foundIds.has(noteId));
    if (missing.length) throw new Error(`Notes not found for the active novel: ${missing.join(', ')}`);
    const deleted = noteIds.map((noteId) => {
      const { name = null } = call.notes.remove(noteId, call.options);
      return { id: noteId, name };
    });
    return { deleted };
  },
});

/**
 * Merges both parameters, drops duplicates and removes an absent id: id 'a' with ids ['b', 'b']
 * gives ['a', 'b'], and ids ['b'] alone gives ['b'].
 */
const idsIn = ({ id, ids = [] }: { id?: string; ids?: string[] }) =>
  [...new Set([id, ...ids])].filter(Boolean) as string[];

/**
 * Rows come back in no set order and unknown ids are simply absent, so callers must compare ids
 * themselves.
 */
function findNotes({ db, novelId }: EditingCall, ids: string[]) {
  const condition = and(eq(notesTable.novelId, novelId), inArray(notesTable.id, ids));
  return db.select().from(notesTable).where(condition).all();
}
