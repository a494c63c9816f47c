/*
 * Builds a table that says, for each type of undo action, how an entry of the history is written
 * back or made again. An entry holds a state before and one after; a step takes the one for its
 * direction, or just the entity id, and calls the model concerned. Small builders make most steps:
 * some things are hidden and shown again by id, others return from snapshots, and a deletion is a
 * creation with its two directions swapped. Where comeBack or bringBack revives something out of
 * its turn, the shared undo log gets its deletion marked as undone, so that log and tables agree.
 */
import type { ChapterMove, SceneMove } from '#shared/channels/structure';
import type { MutationOptions } from '#shared/records/common';
import type { UndoActionType, UndoHistoryEntry, UndoState } from '#shared/records/undo';
import type { StoredOrder } from '../records/orders';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import type { ActsModel } from './acts';
import type { ChaptersModel } from './chapters';
import type { EditorSteps } from './editor-steps';
import type { LabelsModel } from './labels';
import type { LoreEntriesModel } from './lore-entries';
import type { LoreFieldSelectOptionsModel } from './lore-field-options';
import type { LoreFieldsModel } from './lore-fields';
import type { NotesModel } from './notes';
import type { NovelRevisionsModel } from './novel-revisions';
import type { NovelsModel } from './novels';
import type { ScenesToLabelsModel, ScenesToLoreEntriesModel } from './scene-links';
import type { SceneRevisionsModel } from './scene-revisions';
import type { ScenesModel } from './scenes';
import { deletedActsOf, deletedChaptersOf } from './structure';

const log = logger.child('UNDO_HISTORY_SERVICE');

/** The services through which changes were made, and through which they are taken back. */
export interface UndoableServices {
  undoLog: UndoHistoryModel;
  notesModel: NotesModel;
  scenesModel: ScenesModel;
  novelsModel: NovelsModel;
  promptsModel: SnapshotKeeper;
  loreEntriesModel: LoreEntriesModel;
  actsModel: ActsModel;
  chaptersModel: ChaptersModel;
  scenesToLabelsModel: ScenesToLabelsModel;
  scenesToLoreEntriesModel: ScenesToLoreEntriesModel;
  sceneRevisionsModel: SceneRevisionsModel;
  editorSteps: EditorSteps;
  novelRevisionsModel: NovelRevisionsModel;
  loreFieldsModel: LoreFieldsModel;
  loreFieldSelectOptionsModel: LoreFieldSelectOptionsModel;
  labelsModel: LabelsModel;
}

/** Has written when it returns. A promise that it answers is work which may follow the commit. */
type Write = (entry: UndoHistoryEntry, options: MutationOptions) => unknown;
/**
 * The single writes get the whole entry with its states. The grouped ones get nothing but ids, so
 * they suit only steps that need neither a state nor options: here the creation and deletion of
 * chapters and of scenes.
 */
export interface UndoStep extends Record<'undo' | 'redo', Write> {
  /** Writes entries that follow one another as if each were written alone: a long outline has hundreds. */
  together?: Record<'undo' | 'redo', (entityIds: string[]) => void>;
}

/**
 * The log carries what snapshot returned back to restoreSnapshot, so each service has to accept
 * its own snapshots again, with the id among their fields.
 */
interface SnapshotKeeper {
  /** The thing as it stands, with all that its removal takes along. */
  snapshot(id: string): object | null;
  remove(id: string, options: MutationOptions): unknown;
  // biome-ignore lint/suspicious/noExplicitAny: each service restores the snapshots that it took itself
  restoreSnapshot(snapshot: any, options: MutationOptions): unknown;
}

/**
 * An id is enough to restore such a thing, so no snapshot is needed. The state that restore
 * returns need not be 'active'; comeBack reads it to learn whether the thing is really there
 * again.
 */
interface Hider {
  remove(id: string, options: MutationOptions): unknown;
  restore(id: string, options: MutationOptions): { state: string };
}

interface ManyHider extends Hider {
  removeAll(ids: string[]): void;
  restoreAll(ids: string[]): void;
}

interface Titled extends Hider {
  update(id: string, patch: { title: string }, options: MutationOptions): unknown;
}

/** How each kind of change is taken back and made again. What an entry does not say is left as it is. */
export function buildUndoSteps(db: Database, services: UndoableServices): Record<UndoActionType, UndoStep> {
  const {
    undoLog,
    notesModel: notes,
    scenesModel: scenes,
    novelsModel: novels,
    actsModel: acts,
    chaptersModel: chapters,
    sceneRevisionsModel: sceneRevisions,
    novelRevisionsModel: novelRevisions,
    loreFieldsModel: fields,
    labelsModel: labels,
  } = services;
  const act = hiding(acts);
  // Each act comes back singly through comeBack, because its own deletion has to be marked in the
  // log as well.
  const openActsOf = (chapterIds: string[]) => {
    for (const id of deletedActsOf(db, chapterIds)) comeBack('act', id, acts, undoLog);
  };
  const chapter = hidingMany(chapters, openActsOf);
  // A scene may lie in a deleted chapter, and that in a deleted act. Both have to be opened before
  // the scenes return.
  const scene = hidingMany(scenes, (sceneIds) => {
    const chapterIds = deletedChaptersOf(db, sceneIds);
    // Outermost first: the acts are opened before the chapters that lie in them.
    openActsOf(chapterIds);
    for (const id of chapterIds) comeBack('chapter', id, chapters, undoLog);
  });
  const note = hiding(notes);
  const loreEntry = keeping(services.loreEntriesModel, undoLog);
  const loreField = keeping(fields, undoLog);
  const loreOption = keeping(services.loreFieldSelectOptionsModel, undoLog);
  const label = keeping(labels, undoLog);
  const prompt = keeping(services.promptsModel, undoLog);
  const labelLink = linking('labelId', services.scenesToLabelsModel, labels);
  const loreLink = linking('loreEntryId', services.scenesToLoreEntriesModel, services.loreEntriesModel);

  // A state that lacks the field writes null. Undoing the first summary of a scene therefore
  // empties it, where leaving the field out would keep the new words.
  const setScene = (field: 'summary' | 'subtitle' | 'pov') =>
    eitherWay(({ entityId }, state, options) =>
      scenes.update(entityId, { [field]: state?.[field] ?? null }, options),
    );
  // A missing field becomes null here too. In addition, restoreIfDeleted tells the model that the
  // note may have been deleted since and should then come back.
  const setNote = (field: 'name' | 'content') =>
    eitherWay(({ entityId }, state, options) =>
      notes.update(entityId, { [field]: state?.[field] ?? null }, { ...options, restoreIfDeleted: true }),
    );

  // Takes only the mode from the state, which may also hold a revisionId, and does nothing if
  // there is no mode. The update is told to skip its structure snapshot, since the redo of
  // 'novel.structureMode' takes one itself where it is needed.
  const changeStructureMode = (novelId: string, state: UndoState, options: MutationOptions) => {
    const { structureMode } = (state ?? {}) as Parameters<typeof novels.update>[1];
    if (structureMode) novels.update(novelId, { structureMode }, { ...options, skipStructureSnapshot: true });
  };

  return {
    'act.create': act,
    'act.delete': opposite(act),
    'act.rename': renaming('act', acts, undoLog),
    'act.reorder': ordering((id, { order }, options) => acts.reorder(id, order, options)),

    'chapter.create': chapter,
    'chapter.delete': opposite(chapter),
    'chapter.rename': renaming('chapter', chapters, undoLog),
    'chapter.reorder': ordering((id, { order }, options) => chapters.reorder(id, order, options)),
    'chapter.move': eitherWay(({ entityId: chapterId }, state, options) => {
      // Undo and redo both run this as a forward move, so the state before has to describe the way
      // back: for a chapter that went from act A to act B, its fromActId is B and its toActId is
      // A. The entry's id is put in last and wins over one in the state.
      const move = { ...state, chapterId } as ChapterMove;
      // An empty order is still an array and passes, as when the last chapter leaves an act. If
      // one of the four is missing, nothing moves.
      if (move.fromActId && move.toActId && move.fromOrder && move.toOrder) chapters.move(move, options);
    }),

    'scene.create': scene,
    'scene.delete': opposite(scene),
    'scene.reorder': ordering((id, { order }, options) => scenes.reorder(id, order, options)),
    'scene.move': eitherWay(({ entityId: sceneId }, state, options) => {
      const move = { ...state, sceneId } as SceneMove;
      if (move.fromChapterId && move.toChapterId && move.fromOrder && move.toOrder)
        scenes.move(move, options);
    }),
    'scene.summary': setScene('summary'),
    'scene.subtitle': setScene('subtitle'),
    'scene.pov': setScene('pov'),
    'scene.content.revision': eitherWay(({ entityId }, state, options) => {
      // A missing revisionId is looked up as the word 'undefined'. If no revision is found, the
      // scene keeps the text it has.
      const revision = sceneRevisions.getOne(String(state?.revisionId));
      // A revision without content is a valid one: it writes null and so empties the scene.
      if (revision) scenes.update(entityId, { content: revision.contentJson ?? null }, options);
    }),
    'scene.label.assign': labelLink,
    'scene.label.remove': opposite(labelLink),
    'scene.lore.assign': loreLink,
    'scene.lore.remove': opposite(loreLink),

    'lore.entry.create': loreEntry.create,
    'lore.entry.update': loreEntry.update,
    'lore.entry.delete': opposite(loreEntry.create),
    'lore.field.create': loreField.create,
    'lore.field.update': loreField.update,
    'lore.field.delete': opposite(loreField.create),
    'lore.field.option.create': loreOption.create,
    'lore.field.option.update': loreOption.update,
    'lore.field.option.delete': opposite(loreOption.create),
    'lore.field.option.reorder': ordering((id, { order, positions }, options) =>
      fields.reorderOptions(id, order, options, positions),
    ),

    'label.create': label.create,
    'label.update': label.update,
    'label.delete': opposite(label.create),
    'label.reorder': ordering((_all, { order, positions }, options) =>
      labels.reorder(order, options, positions),
    ),

    'note.create': note,
    'note.rename': setNote('name'),
    'note.content': setNote('content'),
    'note.delete': opposite(note),
    'note.restore': note,

    'novel.structureMode': {
      undo: ({ entityId, before }, options) => {
        // With a revision the whole structure is restored from it. Without one, only the mode can
        // be set back.
        const revision = novelRevisions.getOne(String(before?.revisionId));
        if (revision) novels.restoreStructureFromRevision(revision);
        else changeStructureMode(entityId, before, options);
      },
      redo(entry, options) {
        // The redo reads the state before as well, because the revision for the next undo is kept
        // there. The state after only supplies the mode.
        const revision = novelRevisions.getOne(String(entry.before?.revisionId));
        // What has come since it was undone has to come back when it is undone again.
        if (revision && !novelRevisions.hasPresentStructure(revision)) {
          // Must be taken before the mode changes below, while the old structure still stands. If
          // no snapshot results, the entry keeps the revision it had.
          const revisionId = novels.snapshotStructure(entry.entityId) ?? revision.id;
          undoLog.renewSnapshot(entry, { ...entry.before, revisionId });
        }
        changeStructureMode(entry.entityId, entry.after, options);
      },
    },

    'prompt.create': prompt.create,
    'prompt.update': prompt.update,
    'prompt.delete': opposite(prompt.create),
  };
}

/**
 * For 'chapter.delete', undo thus restores the chapter and redo removes it, and the grouped writes
 * are swapped likewise. A step without together stays without it.
 */
const opposite = ({ undo, redo, together }: UndoStep): UndoStep => ({
  undo: redo,
  redo: undo,
  together: together && { undo: together.redo, redo: together.undo },
});

/** Undo and redo write the same things: the one as they were before, the other as they were after. */
function eitherWay(
  write: (entry: UndoHistoryEntry, state: UndoState, options: MutationOptions) => unknown,
): UndoStep {
  return {
    undo: (entry, options) => write(entry, entry.before, options),
    redo: (entry, options) => write(entry, entry.after, options),
  };
}

/** The creation of something that is hidden when it is deleted. */
function hiding(service: Hider): UndoStep {
  // Neither direction reads the entry's states, so nothing here sets the thing back to how it
  // looked when it was created.
  return {
    undo: ({ entityId }, options) => service.remove(entityId, options),
    redo: ({ entityId }, options) => service.restore(entityId, options),
  };
}

/** The same for what lies in something else, which may have been deleted since: it comes back too. */
function hidingMany(service: ManyHider, openAround: (ids: string[]) => void): UndoStep {
  const together = {
    undo: (ids: string[]) => service.removeAll(ids),
    redo(ids: string[]) {
      // The surroundings have to stand before their contents are restored into them.
      openAround(ids);
      service.restoreAll(ids);
    },
  };
  return { ...hiding(service), together };
}

/** Changes of something that comes back from a snapshot. */
function keeping(service: SnapshotKeeper, undoLog: UndoHistoryModel): Record<'create' | 'update', UndoStep> {
  // The entry's id is only a fallback: an id within the snapshot replaces it. Without a snapshot
  // nothing is restored.
  const restore = ({ entityId }: UndoHistoryEntry, snapshot: UndoState, options: MutationOptions) =>
    snapshot && service.restoreSnapshot({ id: entityId, ...snapshot }, options);
  // An archived thing still yields a snapshot, yet counts as gone here, just like one that yields
  // none.
  const stands = (id: string) => {
    const present = service.snapshot(id) as { state?: string } | null;
    return present !== null && present.state !== 'archived';
  };
  /** What has been deleted since comes back as it was then, with all that belonged to it. */
  const bringBack = ({ entityType, entityId, actionType }: UndoHistoryEntry, options: MutationOptions) => {
    if (stands(entityId)) return;
    // The deletion is found by its name: 'lore.field.option.update' leads to
    // 'lore.field.option.delete'.
    const deleting = actionType.replace(/update$/, 'delete') as UndoActionType;
    const deletion = undoLog.getLatestForEntityAction(entityType, entityId, deleting);
    // Without a deletion that still stands there is nothing to take back, and the caller goes on
    // with the update's own snapshot.
    if (!deletion || deletion.undoneAt) return;
    restore(deletion, deletion.before, options);
    // Otherwise the log would go on counting the thing as deleted although it is back.
    undoLog.markUndone(deletion.id);
  };
  return {
    create: {
      undo(entry, options) {
        // Taken before the removal, so that a redo returns the thing as it was last, not as it was
        // first made. A deletion that is made again runs through here too and gets a fresh
        // snapshot.
        undoLog.renewSnapshot(entry, service.snapshot(entry.entityId));
        return service.remove(entry.entityId, options);
      },
      // If the thing is already there, it is left alone, so an older snapshot cannot overwrite it.
      // Otherwise the state before is preferred, and the state after serves only where there is
      // none.
      redo: (entry, options) =>
        stands(entry.entityId) || restore(entry, entry.before ?? entry.after, options),
    },
    update: eitherWay((entry, snapshot, options) => {
      // The deletion's snapshot has to come first and the entry's own state after it. The other
      // way round, the values just put back would be overwritten by those from the time of the
      // deletion.
      bringBack(entry, options);
      return restore(entry, snapshot, options);
    }),
  };
}

interface LinkKeeper<Link> {
  create(link: Link, options: MutationOptions): unknown;
  remove(id: string, options: MutationOptions): unknown;
}

/** The linking of a scene with something. What has been deleted by now is not linked again. */
function linking<Field extends 'labelId' | 'loreEntryId'>(
  field: Field,
  links: LinkKeeper<{ sceneId: string } & Record<Field, string>>,
  things: { getOne(id: string): unknown },
): UndoStep {
  // The id is taken from whichever state is present, the one after first, so that entries for
  // assigning and for removing can share this code.
  const linked = ({ before, after }: UndoHistoryEntry) => (after ?? before)?.[field] as string | undefined;
  return {
    // A link is addressed by both its ends, the scene's id and the other id with a colon between
    // them.
    undo: (entry, options) => linked(entry) && links.remove(`${entry.entityId}:${linked(entry)}`, options),
    redo(entry, options) {
      const id = linked(entry);
      // A label or lore entry that is gone is passed over without an error, so the remaining steps
      // can go on.
      if (id && things.getOne(id)) links.create({ sceneId: entry.entityId, [field]: id } as never, options);
    },
  };
}

function ordering(
  write: (parentId: string, order: StoredOrder, options: MutationOptions) => unknown,
): UndoStep {
  // The entry belongs to the parent whose children are ordered, not to a child. An empty list is
  // written like any other; only a state without an order is skipped. The whole state is handed
  // on, because some callers also need its positions.
  return eitherWay(
    ({ entityId }, state, options) =>
      state?.order && write(entityId, state as unknown as StoredOrder, options),
  );
}

/** A deleted act or chapter has to come back before it can bear its old title. */
function renaming(kind: 'act' | 'chapter', service: Titled, undoLog: UndoHistoryModel): UndoStep {
  const rename =
    (direction: 'undo' | 'redo'): Write =>
    (entry, options) => {
      const { entityId, before, after } = entry;
      try {
        // The undo also marks a standing deletion in the log as undone. The redo only restores the
        // thing and leaves the log as it is.
        if (direction === 'undo') comeBack(kind, entityId, service, undoLog);
        else service.restore(entityId, options);
      } catch (error) {
        // A failed restore is only logged, and the title is tried all the same. An error from that
        // update is not caught and reaches the caller.
        log.debug(`${kind}.rename ${direction} restore skipped`, { entryId: entry.id, error });
      }
      const title = (direction === 'undo' ? before : after)?.title as string;
      service.update(entityId, { title }, options);
    };
  return { undo: rename('undo'), redo: rename('redo') };
}

/** Takes back a deletion out of its turn. */
function comeBack(kind: 'act' | 'chapter', id: string, service: Hider, undoLog: UndoHistoryModel): void {
  // If the thing is not active after the restore, its deletion stays standing in the log.
  if (service.restore(id, {}).state !== 'active') return;
  const deletion = undoLog.getLatestForEntityAction(kind, id, `${kind}.delete`);
  // A deletion that was undone earlier is not marked a second time.
  if (deletion && !deletion.undoneAt) undoLog.markUndone(deletion.id);
}
