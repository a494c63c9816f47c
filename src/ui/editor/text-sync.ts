import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import type { AppliedChange } from '#shared/records/revisions';
import type { ChangedThing } from '#shared/records/undo';
import { isSameValue } from '../kit/records/same-value';
import { type AutosaveOptions, type EditSaver, type HistoryStep, useAutosaver } from '../kit/saving/autosave';
import { requestQueue } from '../kit/saving/request-queue';
import { usePageEvent } from '../kit/window-events';
import { documentJson, type EditorValue, mergeChanges, replaceDocument } from './editor-value';
import { writersDocument } from './pending-text-plugin';
import { useHistorySteps } from './transactions';

/** A text as the program has stored it. */
export interface StoredText {
  text: EditorValue;
  updatedAt: string;
}

/** The information that is sent along with a text. */
export interface TextChange {
  /**
   * The stored text from which the writer has continued. The program merges the changes that others have made since.
   */
  known: EditorValue;
  /** The date of the `known` text. */
  basedOn: string | undefined;
  /** Whether an earlier save has no answer yet. If it fails, the program has never stored the `known` text. */
  isAhead?: boolean;
  undoGroupId?: string;
  stepped?: HistoryStep;
  applied?: AppliedChange;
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
  /**
   * Whether saves are sent without waiting for the answers to earlier ones, so that the program stores the writer's
   * changes in the order in which they were made. The program has to heed `isAhead`.
   */
  sendsAtOnce?: boolean;
  /** Saves the text. Returns the stored one, which may contain changes of others. */
  save: (text: EditorValue, change: TextChange) => Promise<StoredText & { hasDisplacedText?: boolean }>;
  /** The request that the program sends itself if the page closes before the next save. */
  asRequest: (text: EditorValue, change: TextChange) => UnsentRequest | undefined;
  /** Reads the text after an undo; undefined if its record was deleted. */
  read: () => Promise<StoredText | undefined>;
  /**
   * Called before a large part of the text is removed at once. By default the text before that becomes an undo step.
   */
  beforeCut?: (autosaver: EditSaver<EditorValue>) => void;
  /** The notice for a save whose words replaced those that another author had changed. */
  displacedNotice: string;
}

/**
 * The state of a text between its editor and the program. It belongs to the autosaver, so that a new editor for the
 * same text continues where the previous one ended, with its unsaved changes.
 */
class SyncState {
  /** The saves under way, and the merges that need their results. */
  readonly queue = requestQueue();
  /** The number of saves without an answer. */
  unanswered = 0;
  /** The text that the editor has shown or sent last. */
  shown: EditorValue;
  /** The text from which the writer has continued, and its date. It may be older than `stored`. */
  base: EditorValue;
  basedOn: string | undefined;
  /** The `base` that the program is known to have stored. The writer continues from it if later saves fail. */
  confirmed: EditorValue;

  constructor(public stored: StoredText) {
    this.show();
  }

  /** Answers may arrive in the wrong order, so an older text is ignored. */
  receive(stored: StoredText) {
    if (stored.updatedAt >= this.stored.updatedAt) this.stored = stored;
  }

  show(basedOn = this.stored.updatedAt) {
    this.shown = this.stored.text;
    this.base = this.stored.text;
    this.confirmed = this.stored.text;
    this.basedOn = basedOn;
  }
}

/**
 * The number of removed characters that counts as a large cut. It happens easily: two keys select the whole text, and
 * the next letter replaces it.
 */
const LARGE_CUT = 500;

/** The text without pending text of models. */
const ownText = (editor: Editor | null) => editor && writersDocument(editor.state);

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
 * texts of the codex all use it.
 */
export function useTextSync({
  stored,
  thing,
  read,
  beforeCut = (autosaver) => void autosaver.saveAsStep(),
  displacedNotice,
  ...options
}: TextSyncOptions) {
  const notify = useNotify();
  const [editor, setEditor] = useState<Editor | null>(null);

  const changeOf = (how: Partial<TextChange>) => ({ ...how, known: sync.base, basedOn: sync.basedOn });
  const continueFrom = (base: EditorValue) => {
    sync.base = base;
    autosaver.keepRequest();
  };
  const send = async (text: EditorValue, how: Partial<TextChange>) => {
    const saving = options.save(text, { ...changeOf(how), isAhead: sync.unanswered > 0 });
    sync.unanswered += 1;
    sync.shown = text;
    // Whatever the writer types during the save continues from this text.
    continueFrom(text);
    try {
      const { hasDisplacedText, ...saved } = await saving;
      const isOwn = isSameText(saved.text, text);
      sync.confirmed = text;
      // If others have changed the text, the editor does not have their changes yet, so the older date stays.
      if (isOwn) sync.basedOn = saved.updatedAt;
      sync.receive(isOwn ? { ...saved, text } : saved);
      if (hasDisplacedText) notify(displacedNotice, { type: 'info' });
    } catch (error) {
      if (sync.unanswered === 1) continueFrom(sync.confirmed);
      throw error;
    } finally {
      sync.unanswered -= 1;
    }
  };
  const save = (text: EditorValue, how: Partial<TextChange>) => {
    if (!options.sendsAtOnce) return sync.queue(() => send(text, how));
    const saving = send(text, how);
    void sync.queue(() => saving);
    return saving;
  };
  const autosaver = useAutosaver<EditorValue>({
    ...options,
    stored: stored.text,
    isSame: isSameValue,
    save: (text, undoGroupId, stepped) => save(text, { undoGroupId, stepped }),
    asRequest: (text, undoGroupId, stepped) => options.asRequest(text, changeOf({ undoGroupId, stepped })),
    onSettled() {
      options.onSettled?.();
      showStored();
    },
  });
  const sync = syncStateOf(autosaver, stored);
  /** The first text of the editor, including changes that could not be saved when it was last open. */
  const [initial] = useState(autosaver.value);

  const show = () => {
    const isShown = isSameText(sync.stored.text, sync.shown);
    sync.show();
    // The editor may have closed in the meantime.
    if (!isShown && editor && !editor.isDestroyed) replaceDocument(editor, sync.stored.text ?? '');
  };
  const showStored = () => {
    if (!editor || editor.isDestroyed || editor.view.composing || sync.stored.text === sync.shown) return;
    if (autosaver.isUnsaved) sync.queue(async () => mergeStored(editor)).catch(console.error);
    else show();
  };
  /**
   * Merges a newer stored text into the editor while the writer has unsaved changes. Where both have changed the same
   * words, the writer's stay, and their next save keeps the others in a version.
   */
  const mergeStored = (editor: Editor) => {
    if (editor.isDestroyed || editor.view.composing || !autosaver.isUnsaved) return;
    // The stored text is older than `base` until the next answer.
    if (sync.unanswered) return showStored();
    if (isSameText(sync.stored.text, sync.base)) return;
    const isWhole = mergeChanges(editor, sync.base ?? '', sync.stored.text ?? '');
    sync.show(isWhole ? sync.stored.updatedAt : sync.basedOn);
    autosaver.keepRequest();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when a stored text arrives
  useEffect(() => {
    sync.receive(stored);
    showStored();
  }, [stored.text, editor]);

  usePageEvent('tamberlyn:storyRestored', ({ entries, waitFor }) => {
    const isAffected = entries.some(
      ({ entityType, entityId }) => entityType === thing.entityType && entityId === thing.entityId,
    );
    if (isAffected) waitFor(showRestored());
  });
  const showRestored = async () => {
    const restored = await read();
    // The undo may have changed another field of the same record.
    if (!restored || autosaver.isUnsaved || isSameText(restored.text, sync.stored.text)) return;
    autosaver.discard();
    sync.receive(restored);
    show();
  };

  /**
   * An edited rewriting is saved before the writer decides. When they reject it, the text goes back to what it was. The
   * versions of a scene leave such a rewriting out anyway.
   */
  const stepInPending = (text: EditorDocument, own: Node): HistoryStep | undefined =>
    !options.reportsSteps && isSameValue(text, documentJson(own)) ? 'undo' : undefined;

  const own = useRef(ownText(null));
  const takeStep = useHistorySteps(editor);
  return {
    initial,
    editor,
    autosaver,
    onEditorReady(ready: Editor | null) {
      own.current = ownText(ready);
      setEditor(ready);
    },
    /**
     * Reports a change. Returns whether it was an undo or redo in the editor. Steps within a pending text do not count.
     */
    change(text: EditorDocument): HistoryStep | undefined {
      const before = own.current;
      const now = ownText(editor);
      own.current = now;
      const taken = takeStep();
      const step = before && now?.eq(before) ? stepInPending(text, now) : taken;
      if (!step && before && now && before.content.size - now.content.size > LARGE_CUT) beforeCut(autosaver);
      autosaver.change(text, step);
      return step;
    },
    /** Saves the present text as an undo step of its own. */
    apply: (applied: AppliedChange) => save(autosaver.value, { applied }),
    showStored,
  };
}
