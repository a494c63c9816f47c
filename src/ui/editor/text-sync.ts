import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import type { AppliedChange } from '#shared/records/revisions';
import type { TextEdit, TextSave } from '#shared/records/text-edit';
import type { ChangedThing, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { isSameValue } from '#shared/same-value';
import { type AutosaveOptions, type EditSaver, useAutosaver } from '../kit/saving/autosave';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import { usePageEvent } from '../kit/window-events';
import { type EditorValue, mergeChanges, replaceDocument } from './editor-value';
import { acceptedDocument, holdsPendingText } from './pending-text-plugin';
import { useHistorySteps } from './transactions';

/*
 * Others may change a text while the writer is in it. What the page does with a newer stored text depends on the writer's
 * own changes:
 *
 * - All are saved: it replaces the text of the editor.
 * - Some are not sent yet: what others have changed is merged into the text of the editor.
 * - A save has no answer yet: it waits for that answer, because it may lack the words that were sent.
 *
 * Each save names the text from which the writer has continued, so the program can merge in the same way.
 */

/** A text as the program has stored it. */
interface StoredText {
  text: EditorValue;
  updatedAt: string;
}

/** The fields that are saved together with a text. */
export interface TextChange extends TextSave {
  edit: TextEdit & { known: EditorValue };
}

interface TextSyncOptions
  extends Pick<
    AutosaveOptions<EditorValue>,
    'statusKey' | 'delay' | 'reportsSteps' | 'onFailure' | 'onSettled'
  > {
  /** The stored text that the page has read last. */
  stored: StoredText;
  /** The record that the text belongs to. */
  thing: ChangedThing;
  /** Saves the text. Returns the stored one, which may contain changes of others. */
  save: (text: EditorValue, change: TextChange) => Promise<StoredText & { hasDisplacedText?: boolean }>;
  /** The request that the program sends itself if the page closes before the next save. */
  asRequest: (text: EditorValue, change: TextChange) => UnsentRequest | undefined;
  /** Reads the text after an undo; undefined if its record was deleted. */
  read: () => Promise<StoredText | undefined>;
  /** Whether a change of the record was typed in this text. */
  isTyped: (entry: UndoHistoryEntry) => boolean;
  /** Makes the text an undo step, before much of it is removed or another text changes. */
  keepStep?: (autosaver: EditSaver<EditorValue>, undoGroupId?: string) => void;
  /** The notice for a save whose words replaced those that another author had changed. */
  displacedNotice: string;
}

/**
 * The state of a text between its editor and the program. It belongs to the autosaver, so that a new editor for the
 * same text continues where the previous one ended, with its unsaved changes.
 */
class SyncState {
  /** The text that the editor has shown or sent last. */
  shown: EditorValue;
  /** The newest text of this page that the program is known to have stored. The writer has continued from it. */
  base: EditorValue;
  /** The date of the newest stored text whose changes are all in the editor. */
  knownDate: string | undefined;
  /** The number of the newest save, and of the newest one that was answered. */
  lastSave = 0;
  private lastAnswered = 0;

  constructor(public stored: StoredText) {
    this.show();
  }

  /** Texts may arrive in the wrong order, so an older one is ignored. */
  receive(stored: StoredText) {
    if (stored.updatedAt >= this.stored.updatedAt) this.stored = stored;
  }

  /** Notes the answer to a save. The stored text may contain changes that the editor does not have yet. */
  receiveAnswer(save: number, text: EditorValue, stored: StoredText) {
    if (save < this.lastAnswered) return;
    this.lastAnswered = save;
    this.base = text;
    const isOwn = isSameText(stored.text, text);
    if (isOwn) this.knownDate = stored.updatedAt;
    this.receive(isOwn ? { ...stored, text } : stored);
  }

  /** Notes that the editor shows the stored text. */
  show(knownDate = this.stored.updatedAt) {
    this.shown = this.stored.text;
    this.base = this.stored.text;
    this.knownDate = knownDate;
  }
}

/**
 * The number of removed characters that counts as a large cut. It happens easily: two keys select the whole text, and
 * the next letter replaces it.
 */
const LARGE_CUT = 500;

/** The text without pending text of models. */
const ownText = (editor: Editor | null) => editor && acceptedDocument(editor.state);

const syncStates = new WeakMap<EditSaver<EditorValue>, SyncState>();

function syncStateOf(autosaver: EditSaver<EditorValue>, stored: StoredText): SyncState {
  const sync = syncStates.get(autosaver) ?? new SyncState(stored);
  syncStates.set(autosaver, sync);
  return sync;
}

/** Whether a text is empty. It may have no block at all, or one empty paragraph. */
export function isEmptyText(text: EditorValue): boolean {
  const { content = [] } = toEditorDocument(text);
  return (
    content.length <= 1 && content.every(({ type, content: words }) => type === 'paragraph' && !words?.length)
  );
}

/** An empty text can be stored in different ways, which count as equal. */
const isSameText = (one: EditorValue, other: EditorValue) =>
  isSameValue(one, other) || (isEmptyText(one) && isEmptyText(other));

/**
 * Saves a text while the writer types, and updates the editor when the text changes elsewhere. Scenes, notes and the
 * texts of the lore all use it.
 */
export function useTextSync({
  stored,
  thing,
  read,
  isTyped,
  keepStep = (autosaver, undoGroupId) => autosaver.saveAsStep(undoGroupId),
  displacedNotice,
  ...options
}: TextSyncOptions) {
  const notify = useNotify();
  const undoActions = useOptionalUndoActions();
  const { saveNow } = useSavingRegister();
  const [editor, setEditor] = useState<Editor | null>(null);

  const isOfThis = ({ entityType, entityId }: ChangedThing) =>
    entityType === thing.entityType && entityId === thing.entityId;
  const changeOf = ({ edit, ...change }: TextChange): TextChange => {
    // Changes of others may have been merged into the editor since the last save. The autosaver does not know them.
    const known = edit.isAhead ? edit.known : sync.base;
    return { ...change, edit: { ...edit, known, knownDate: sync.knownDate } };
  };
  const save = async (text: EditorValue, change: TextChange) => {
    const saving = options.save(text, changeOf(change));
    sync.shown = text;
    sync.lastSave += 1;
    const { lastSave } = sync;
    const { hasDisplacedText, ...saved } = await saving;
    sync.receiveAnswer(lastSave, text, saved);
    if (hasDisplacedText) notify(displacedNotice, { type: 'info' });
  };
  const autosaver = useAutosaver<EditorValue>({
    ...options,
    stored: stored.text,
    isSame: isSameValue,
    save: (text, __undoGroupId, edit) => save(text, { __undoGroupId, edit }),
    asRequest: (text, __undoGroupId, edit) => options.asRequest(text, changeOf({ __undoGroupId, edit })),
    onSettled() {
      options.onSettled?.();
      showStored();
    },
  });
  const sync = syncStateOf(autosaver, stored);
  /** The first text of the editor, including changes that could not be saved when it was last open. */
  const [initial] = useState(autosaver.value);

  const show = () => {
    const { shown } = sync;
    sync.show();
    // The editor may have closed in the meantime.
    if (isSameText(sync.stored.text, shown) || !editor || editor.isDestroyed) return;
    const { doc } = editor.state;
    const { restoring } = undoActions ?? {};
    // A model may have written more of its pending text since the last save.
    if (holdsPendingText(editor.state))
      mergeChanges(editor, shown ?? '', sync.stored.text ?? '', Boolean(restoring));
    else {
      const isOther = restoring?.step && !isTyped(restoring.step);
      replaceDocument(editor, sync.stored.text ?? '', restoring && (isOther ? 'returnOrKeep' : 'return'));
    }
    restoring?.textsBefore.set(editor, doc);
  };
  const showStored = () => {
    if (!editor || editor.isDestroyed || editor.view.composing || sync.stored.text === sync.shown) return;
    // The stored text lacks words that are on their way. The answer to their save calls this function again.
    if (autosaver.isSaving) return;
    if (autosaver.isUnsaved) mergeStored(editor);
    else show();
  };
  /**
   * Merges a newer stored text into the editor while the writer has unsaved changes. Where both have changed the same
   * words, the writer's stay, and their next save keeps the others in a revision.
   */
  const mergeStored = (editor: Editor) => {
    if (isSameText(sync.stored.text, sync.base)) return;
    const isWhole = mergeChanges(editor, sync.base ?? '', sync.stored.text ?? '');
    sync.show(isWhole ? sync.stored.updatedAt : sync.knownDate);
    // The request for a page that closes now must name the text from which the writer continues.
    autosaver.keepUnsentRequest();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when a stored text arrives
  useEffect(() => {
    sync.receive(stored);
    showStored();
  }, [stored.text, editor]);

  usePageEvent('tamberlyn:storyRestored', ({ entries, waitFor }) => {
    if (entries.some(isOfThis)) waitFor(showRestored());
  });
  const showRestored = async () => {
    const restored = await read();
    // The writer may have typed since the undo, or it has changed another field of the same record.
    if (restored && !autosaver.isUnsaved && !isSameText(restored.text, sync.stored.text)) {
      autosaver.discard();
      sync.receive(restored);
      show();
    }
    return editor;
  };

  /** Saves the present text as an undo step of the story, which the editor's own history does not have. */
  const apply = (applied: AppliedChange) => {
    if (applied.continues !== applied.undoGroupId) undoActions?.noteStep();
    autosaver
      .send(autosaver.value, (text, _, { known, isAhead }) =>
        save(text, { __undoGroupId: applied.undoGroupId, edit: { known, isAhead, applied } }),
      )
      .catch(console.error);
  };
  usePageEvent('tamberlyn:undoBegins', ({ entry, addStep }) => {
    if (isOfThis(entry)) editor?.emit('beforeUndo', { editor, entry, addStep });
  });
  usePageEvent('tamberlyn:textsChangedTogether', ({ undoGroupId, textsBefore }) => {
    const textBefore = editor && textsBefore.get(editor);
    if (textBefore) apply({ source: 'auto', undoGroupId, textBefore });
  });

  const previousText = useRef<Node | null>(null);
  const takeStep = useHistorySteps(editor);
  return {
    initial,
    editor,
    autosaver,
    onEditorReady(ready: Editor | null) {
      ready?.on('keepStep', ({ undoGroupId }) => keepStep(autosaver, undoGroupId));
      // The last edits of other fields come before those of this text.
      ready?.on('focus', saveNow);
      if (ready) undoActions?.follow(ready, (entry) => isOfThis(entry) && isTyped(entry));
      previousText.current = ownText(ready);
      setEditor(ready);
    },
    /** Reports a change. Returns whether it was an undo or redo in the editor. */
    change(text: EditorDocument): UndoDirection | undefined {
      const before = previousText.current;
      const now = ownText(editor);
      previousText.current = now;
      const step = takeStep();
      if (!step && before && now && before.content.size - now.content.size > LARGE_CUT) keepStep(autosaver);
      autosaver.change(text, step);
      return step;
    },
    apply,
    showStored,
  };
}
