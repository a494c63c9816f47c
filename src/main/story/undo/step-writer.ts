import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import type { UndoHistoryEntry } from '#shared/records/undo';
import { dateOfChange } from '../../records/dates';
import { same } from '../../records/patches';
import { onceWritten, writeTogether } from '../../slices';
import type { Database } from '../../storage/database';
import { notesTable } from '../../storage/schema';
import type { SceneRevisionsModel } from '../scene-revisions';
import type { ScenesModel } from '../scenes';
import { noteUntilSearched } from '../search/unfinished-searches';
import { keepToStructureMode } from '../structure-mode';
import { rowsOfOldStep } from './legacy-steps';
import { type IndexDesk, indexRestored } from './restored-indexes';
import { settleStructure } from './restored-structure';
import { idOf, invert, join, partOf, type RowChange } from './row-changes';
import { RowRestorer } from './row-restorer';
import type { Step } from './step-rows';
import type { UndoHistoryModel } from './undo-log';

type Direction = 'undo' | 'redo';

export interface StoryDesk extends IndexDesk {
  scenesModel: ScenesModel;
  sceneRevisionsModel: SceneRevisionsModel;
}

const isConversion = ({ actionType }: UndoHistoryEntry) => actionType === 'novel.structureMode';

/**
 * Takes steps of the history back and makes them again: each knows the rows that it has changed. What belongs together is
 * written in one transaction, whole or not at all.
 */
export class StepWriter {
  private readonly rows;
  private readonly restorer: RowRestorer;

  constructor(
    private readonly db: Database,
    private readonly undoLog: UndoHistoryModel,
    private readonly desk: StoryDesk,
  ) {
    this.rows = undoLog.rows;
    this.restorer = new RowRestorer(db);
  }

  /** Answers whether the writer can see that something has changed. */
  async write(direction: Direction, entries: UndoHistoryEntry[]): Promise<boolean> {
    for (const entry of entries) this.requireRows(direction, entry);
    let isSeen = false;
    await writeTogether(this.db, () => {
      const texts = this.textsOf(entries);
      for (const entry of entries) this.writeDocument(direction, entry);
      const written = join(this.writeRows(direction, entries));
      isSeen = texts !== this.textsOf(entries) || written.some((change) => this.restorer.isSeen(change));
      for (const { id } of entries) {
        if (direction === 'undo') this.undoLog.markUndone(id);
        else this.undoLog.markRedone(id);
      }
      indexRestored(this.db, this.desk, written);
      noteUntilSearched(
        this.db,
        entries.map(({ novelId }) => novelId),
      );
      return [this.desk.mentions.whenSearched()];
    });
    return isSeen;
  }

  /** The documents that the writer sees, without the ids of their blocks. */
  private textsOf(entries: UndoHistoryEntry[]): string {
    const tables = { 'scene.content.revision': 'scenes', 'note.content': 'notes' } as Record<string, string>;
    const places = entries.flatMap(({ actionType, entityId }) => {
      const place = { table: tables[actionType] ?? '', key: JSON.stringify([entityId]) };
      return place.table && this.restorer.isSeen(place) ? [`${place.table} ${entityId}`] : [];
    });
    const read = (place: string) => {
      const [table, id] = place.split(' ');
      const text = this.db.$client.prepare(`select content from ${table} where id = ?`).pluck().get(id);
      return String(text).replace(/"id":"[^"]*"/g, '');
    };
    return [...new Set(places)].map(read).join();
  }

  /**
   * The history is one line. What stands on the steps makes way for them and is made again after them, so that it can still be
   * undone exactly. Answers all that was written.
   */
  private writeRows(direction: Direction, entries: UndoHistoryEntry[]): RowChange[] {
    const line = this.rows.withStepsOnTop(entries.map(({ id }) => id));
    const isOnTop = line.every(({ isAsked }) => isAsked);
    const conversion = direction === 'redo' && entries.find(isConversion);
    if (conversion && line.some(({ createdAt, isAsked }) => !isAsked && createdAt >= conversion.undoneAt!))
      return this.convertAgain(line, entries);
    const steps = isOnTop && isOneGroup(entries) ? this.rows.gather(line) : line;
    const back = steps.filter(({ isAsked }) => direction === 'undo' || !isAsked);
    const forth = steps.filter(({ isAsked }) => direction === 'redo' || !isAsked);
    return [
      ...back.toReversed().flatMap((step) => this.restore('undo', step)),
      ...forth.flatMap((step) => this.restore('redo', step)),
    ];
  }

  /** A change of structure mode converts also what was done since it was undone: it is the latest then. */
  private convertAgain(line: Step[], entries: UndoHistoryEntry[]): RowChange[] {
    for (const { id } of entries) this.undoLog.moveToTop(id);
    return line.filter(({ isAsked }) => isAsked).flatMap((step) => this.restore('redo', step, true));
  }

  /**
   * Answers what was written. The step is from then on what this has really changed; what has found no place waits until the
   * step is made again.
   */
  private restore(direction: Direction, { id, novelId }: Step, converts = false): RowChange[] {
    const known = this.rows.of(id);
    if (direction === 'undo') this.restorer.takeBack(known.filter(({ stands }) => stands));
    else this.restorer.makeAgain(known);
    if (novelId && converts) keepToStructureMode(this.db, novelId);
    if (novelId && known.some((change) => partOf(change) === 'structure')) settleStructure(this.db, novelId);
    const written = this.rows.takeWritten();
    const standing = direction === 'undo' ? invert(written) : written;
    const renewed = new Set(standing.map(idOf));
    const waiting = known.filter((change) => !renewed.has(idOf(change)));
    this.rows.set(id, [...standing, ...waiting.map((change) => ({ ...change, stands: false }))]);
    return written;
  }

  /** An older version of the program did not keep the rows behind its steps. */
  private requireRows(direction: Direction, entry: UndoHistoryEntry): void {
    const { id, actionType } = entry;
    if (actionType === 'scene.content.revision' || this.rows.has(id)) return;
    const rows = rowsOfOldStep(this.db, entry);
    if (!rows) throw new Error(`Unsupported ${direction} action: ${actionType}`);
    this.rows.set(id, rows);
  }

  /** Documents are kept beside the rows: those of scenes as versions, those of notes in the history itself. */
  private writeDocument(direction: Direction, entry: UndoHistoryEntry): void {
    if (entry.actionType === 'scene.content.revision') this.writeSceneText(direction, entry);
    if (entry.actionType === 'note.content') this.writeNoteText(direction, entry);
  }

  private writeSceneText(direction: Direction, entry: UndoHistoryEntry): void {
    const { sceneRevisionsModel: versions, scenesModel: scenes } = this.desk;
    const { entityId: id, before, after } = entry;
    const other = direction === 'redo' && versions.getOther(id, before?.revisionId);
    if (other) this.undoLog.takePlaceOf({ revisionId: other.id }, entry);
    const version = versions.getOne(String((direction === 'undo' ? before : after)?.revisionId));
    const options = { skipUndo: true, source: direction };
    if (version) scenes.update(id, { content: version.contentJson ?? null }, options);
  }

  private writeNoteText(direction: Direction, entry: UndoHistoryEntry): void {
    const { entityId: id, before, after } = entry;
    const note = this.db.select().from(notesTable).where(eq(notesTable.id, id)).get();
    if (!note) return;
    if (direction === 'redo' && !same(note.content, before?.content))
      this.undoLog.takePlaceOf({ content: note.content }, entry);
    const state = direction === 'undo' ? before : after;
    const content = (state?.content ?? null) as EditorDocument | null;
    this.db
      .update(notesTable)
      .set({ content, updatedAt: dateOfChange(note) })
      .where(eq(notesTable.id, id))
      .run();
    onceWritten(`mentions in note ${id}`, () => this.desk.mentions.syncForNote(this.db, id));
    this.desk.entitySearchIndex.syncNotes(this.db, [id]);
  }
}

const isOneGroup = ([first, ...others]: UndoHistoryEntry[]) =>
  Boolean(first?.groupId) && others.every(({ groupId }) => groupId === first!.groupId);
