/*
 * Takes history entries backwards or forwards. Missing rows of old steps are derived first; then
 * one joint write puts back the documents and the story rows and brings the search data in line
 * with them. Texts are read before and after that write, and their difference, together with the
 * visibility of the written rows, decides the boolean that the caller gets. The row store of the
 * undo log is shared with StoryRestorer, so the rows derived here are the ones it restores.
 */
import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { dateOfChange } from '../../records/dates';
import type { Database } from '../../storage/database';
import { notesTable } from '../../storage/schema';
import { afterWriting, writeTogether } from '../../storage/slices';
import type { SceneRevisionsModel } from '../scene-revisions';
import type { ScenesModel } from '../scenes';
import { noteUnfinishedSearches } from '../search/unfinished-searches';
import { shownText } from './editor-steps';
import { rowsOfLegacyStep } from './legacy-steps';
import { type IndexServices, indexRestored } from './restored-indexes';
import { RowRestorer } from './row-restorer';
import { StoryRestorer } from './story-restorer';
import type { UndoHistoryModel } from './undo-log';

export interface StoryServices extends IndexServices {
  scenes: ScenesModel;
  sceneRevisions: SceneRevisionsModel;
}

/** Undoes and redoes steps of the history, with their texts and all that follows from them, in one transaction. */
export class StepWriter {
  private readonly rows;
  /**
   * Here it only answers whether a row is visible. Rows are written through StoryRestorer, which
   * has a RowRestorer of its own.
   */
  private readonly restorer: RowRestorer;
  private readonly story: StoryRestorer;

  constructor(
    private readonly db: Database,
    undoLog: UndoHistoryModel,
    private readonly services: StoryServices,
  ) {
    this.rows = undoLog.rows;
    this.restorer = new RowRestorer(db);
    this.story = new StoryRestorer(db, undoLog);
  }

  /** Returns whether the writer can see a difference. */
  async write(direction: UndoDirection, entries: UndoHistoryEntry[]): Promise<boolean> {
    // This comes before the joint write, so a step whose rows cannot be derived throws before any
    // text or outline is touched.
    for (const entry of entries) this.requireRows(direction, entry);
    let hasVisibleChange = false;
    await writeTogether(this.db, () => {
      const textKeys = this.visibleTextsOf(entries);
      // The old texts must be read before writeDocument replaces them, or the comparison below
      // would find no difference.
      const texts = textKeys.map(this.readText);
      for (const entry of entries) this.writeDocument(direction, entry);
      const written = this.story.restore(direction, entries);
      // The texts are read again only if no written row is visible. Old texts and keys are paired
      // by index, so both lists must keep the same order.
      hasVisibleChange =
        written.some((change) => this.restorer.isVisible(change)) ||
        textKeys.some((key, index) => shownText(texts[index]) !== shownText(this.readText(key)));
      indexRestored(this.db, this.services, written);
      noteUnfinishedSearches(
        this.db,
        entries.map(({ novelId }) => novelId),
      );
      // `writeTogether` waits for the mentions too.
      return [this.services.mentions.whenMentionsUpdated()];
    });
    return hasVisibleChange;
  }

  /** The tables and ids of the documents that the entries change, if the writer can see them. */
  private visibleTextsOf(entries: UndoHistoryEntry[]): string[] {
    const tables = { 'scene.content.revision': 'scenes', 'note.content': 'notes' } as Record<string, string>;
    const textKeys = entries.flatMap(({ actionType, entityId }) => {
      // Any other action type gives an empty table name and drops out, since its step changes no
      // document.
      const row = { table: tables[actionType] ?? '', key: JSON.stringify([entityId]) };
      return row.table && this.restorer.isVisible(row) ? [`${row.table} ${entityId}`] : [];
    });
    // Several entries can change the same document, which needs just one comparison.
    return [...new Set(textKeys)];
  }

  /**
   * As an arrow function it keeps `this` when it is passed to `map`. For "scenes s1" it reads the
   * content of s1 from scenes; an id with a space in it would be cut off there.
   */
  private readonly readText = (textKey: string) => {
    const [table, id] = textKey.split(' ');
    return String(this.db.$client.prepare(`select content from ${table} where id = ?`).pluck().get(id));
  };

  /** Derives the rows of a step that an old version of the program has recorded without them. */
  private requireRows(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const { id, actionType } = entry;
    // A scene text needs no rows, because its entry names the revision to restore.
    if (actionType === 'scene.content.revision' || this.rows.has(id)) return;
    const rows = rowsOfLegacyStep(this.db, entry);
    if (!rows) throw new Error(`Unsupported ${direction} action: ${actionType}`);
    this.rows.set(id, rows);
  }

  /** Documents are not among the rows of a step: scene texts are stored as revisions, notes in the history entries. */
  private writeDocument(direction: UndoDirection, entry: UndoHistoryEntry): void {
    if (entry.actionType === 'scene.content.revision') this.writeSceneText(direction, entry);
    if (entry.actionType === 'note.content') this.writeNoteText(direction, entry);
  }

  private writeSceneText(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const state = direction === 'undo' ? entry.before : entry.after;
    this.services.scenes.restoreText(entry.entityId, String(state?.revisionId));
  }

  private writeNoteText(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const { entityId: id, before, after } = entry;
    const note = this.db.select().from(notesTable).where(eq(notesTable.id, id)).get();
    // A note that is gone is passed over, and nothing is synced for it.
    if (!note) return;
    const state = direction === 'undo' ? before : after;
    // A state without content writes null and so empties the note.
    const content = (state?.content ?? null) as EditorDocument | null;
    this.db
      .update(notesTable)
      .set({ content, updatedAt: dateOfChange(note) })
      .where(eq(notesTable.id, id))
      .run();
    afterWriting(`mentions in note ${id}`, () => this.services.mentions.syncForNote(id));
    this.services.entitySearchIndex.syncNotes([id]);
  }
}
