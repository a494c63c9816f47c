/*
 * Stores the notes of a novel and keeps mentions, search index and undo log in step with them.
 * Each change runs in one transaction: the row is written first, then the stored text is checked,
 * the undo step recorded and the indexes updated from the new row. An error at any of these points
 * takes back the database writes before it. Deletion changes the state of a row and keeps the row
 * itself, so reads and updates must check for `active`.
 */
import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import { GoneError } from '#shared/errors';
import type { MutationOptions } from '#shared/records/common';
import { Note, NoteInput, NotePatch } from '#shared/records/notes';
import type { TextEdit } from '#shared/records/text-edit';
import { dateOfChange } from '../records/dates';
import { mergeWithStored } from '../records/merge-documents';
import { same } from '../records/patches';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { generateUniqueString, notesTable } from '../storage/schema';
import type { EntityServices } from './lore-entries';
import { isChangedByChatTool, recordChange } from './undo/record-change';
import type { UndoDraft } from './undo/undo-log';

type NoteRow = typeof notesTable.$inferSelect;

/** The notes of a novel. Deleted notes are only hidden, and only undo restores them. */
export class NotesModel extends RecordModel<Note, NoteRow, { novelId?: string }> {
  constructor(
    db: Database,
    private readonly services: EntityServices,
  ) {
    super(db, {
      table: notesTable,
      schema: Note,
      name: 'note',
      listed: eq(notesTable.state, 'active'),
      filters: ['novelId'],
      sortable: ['id', 'name', 'createdAt', 'updatedAt'],
      sort: { field: 'updatedAt', order: 'DESC' },
      perPage: 100,
    });
  }

  /**
   * The paragraph gets a new id on each call, so that two empty notes do not share one.
   */
  buildDefaultContent(): EditorDocument {
    const attrs = { id: generateUniqueString(), textAlign: null };
    return { type: 'doc', content: [{ type: 'paragraph', attrs }] };
  }

  /**
   * `find` also returns deleted notes, since their rows still exist, so the state is checked here.
   */
  override getOne(id: string): Note | null {
    const note = this.find(id);
    return note?.state === 'active' ? this.read(note) : null;
  }

  create(input: NoteInput, options: MutationOptions = {}): Note {
    const values = NoteInput.parse(input);
    if (!values.novelId) throw new Error('Notes must belong to a novel.');
    const content = (values.content as EditorDocument) ?? this.buildDefaultContent();
    return this.db.transaction(() => {
      const row = { ...values, content };
      const note = this.db.insert(notesTable).values(row).returning().get();
      // This must stay inside the transaction: the error removes the row that has just been
      // inserted without its text.
      requireText(note, content);
      this.record(options, note, { actionType: 'note.create', after: { state: 'active' } });
      return this.indexed(note);
    });
  }

  /**
   * Merges the patch into the stored note. A change of name and a change of text become separate
   * steps, so each can be undone alone. `hasDisplacedText` stays undefined unless the merge
   * reports that text was displaced.
   */
  update(id: string, patch: NotePatch, options: MutationOptions = {}): Note {
    const { __undoGroupId: groupId, edit, ...fields } = NotePatch.parse(patch);
    let hasDisplacedText: boolean | undefined;
    const onDisplaced = () => {
      hasDisplacedText = true;
    };
    return this.db.transaction(() => {
      // Read inside the transaction, because the merge, the new date and both comparisons below
      // need the row exactly as it was before this write.
      const before = this.require(id, 'update');
      if (before.state !== 'active') throw new GoneError('Note to update is not active');
      fields.content = mergeWithStored(fields.content, { ...edit, onDisplaced }, before.content);
      // Drizzle leaves out columns whose value is undefined, so a name missing from the patch
      // keeps its stored value. The date is written even if nothing else differs.
      const note = this.db
        .update(notesTable)
        .set({
          ...fields,
          content: fields.content as EditorDocument | undefined,
          updatedAt: dateOfChange(before),
        })
        .where(eq(notesTable.id, id))
        .returning()
        .get();
      requireText(note, fields.content);
      const { favourite } = fields;
      // `favourite` has no action of its own. If a tool has changed it, the undo of the reply needs an entry.
      if (note.name !== before.name || isChangedByChatTool(options, { favourite }, before)) {
        const names = { before: { name: before.name }, after: { name: note.name } };
        this.record(options, note, { actionType: 'note.rename', ...names, groupId });
      }
      // Compares what was stored, not what was sent: if the merge ends in the old text, no step is
      // recorded.
      if (!same(note.content, before.content)) {
        const texts = { before: { content: before.content }, after: { content: note.content } };
        this.record(options, note, { actionType: 'note.content', ...texts, groupId }, edit?.step);
      }
      return { ...this.indexed(note), hasDisplacedText };
    });
  }

  /**
   * Hides the note and takes it out of mentions and search. Calling it again for a deleted note
   * returns the note unchanged, without a second undo step.
   */
  remove(id: string, options: MutationOptions = {}): Note {
    return this.db.transaction(() => {
      const note = this.require(id, 'delete');
      if (note.state !== 'active') return Note.parse(note);
      const deleted = { state: 'deleted', updatedAt: new Date().toISOString() } as const;
      const removed = this.db.update(notesTable).set(deleted).where(eq(notesTable.id, id)).returning().get();
      const states = { before: { state: 'active' }, after: { state: 'deleted' } };
      this.record(options, note, { actionType: 'note.delete', ...states });
      this.services.mentions.removeMentionsForSource(id);
      // Runs after the state has been written, so the index is synchronized with a note that is
      // already deleted.
      this.services.searchIndex.syncNotes([id]);
      return Note.parse(removed);
    });
  }

  /** Updates mentions and search, and returns the note. */
  private indexed(note: NoteRow): Note {
    this.services.mentions.syncForNote(note.id);
    this.services.searchIndex.syncNotes([note.id]);
    return Note.parse(note);
  }

  /**
   * Adds the parts that are the same for each step of a note. `editorStep` is passed for changes
   * of text alone.
   */
  private record(
    options: MutationOptions,
    { id, novelId }: NoteRow,
    change: Omit<UndoDraft, 'entityType' | 'entityId'>,
    editorStep?: TextEdit['step'],
  ): void {
    const draft = { entityType: 'note', entityId: id, novelId, ...change } as const;
    recordChange(this.services.undoLog, options, draft, editorStep);
  }
}

/** Throws if the text was stored as null, which happens when it is nested too deeply to be written. */
function requireText(note: NoteRow, content: unknown): void {
  // Without a text in the change there is nothing to check, so a mere renaming passes whatever the
  // row contains.
  if (content && !note.content) throw new Error('This text cannot be stored.');
}
