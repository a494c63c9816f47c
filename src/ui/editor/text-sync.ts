import type { Editor } from '@tiptap/core';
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
import { type EditorValue, mergeChanges, replaceDocument } from './editor-value';
import { writersDocument } from './pending-text-plugin';
import { useHistorySteps } from './transactions';

/** A text as the program has it. */
export interface StoredText {
  text: EditorValue;
  updatedAt: string;
}

/** What goes along with a text that is saved. */
export interface TextChange {
  /**
   * The stored text from which the writer has gone on. What others have changed in it since the program puts beside
   * theirs.
   */
  known: EditorValue;
  /** When that was written. */
  basedOn: string | undefined;
  undoGroupId?: string;
  stepped?: HistoryStep;
  applied?: AppliedChange;
}

interface TextSyncOptions
  extends Pick<
    AutosaveOptions<EditorValue>,
    'statusKey' | 'delay' | 'reportsSteps' | 'onFailure' | 'onSettled'
  > {
  /** As the page has read it last. */
  stored: StoredText;
  /** What the text belongs to. */
  thing: ChangedThing;
  /** Answers what stands there then. */
  save: (text: EditorValue, change: TextChange) => Promise<StoredText & { hasDisplacedText?: boolean }>;
  /** What would be sent for a page that goes away. */
  asRequest: (text: EditorValue, change: TextChange) => UnsentRequest | undefined;
  /** Asks for the text after an undo. Undefined when the thing is gone. */
  read: () => Promise<StoredText | undefined>;
  /** Much of the text is about to go at once. Unless given, it is saved as it was. */
  beforeCut?: (autosaver: EditSaver<EditorValue>) => void;
  /** Tells who has replaced words that another author has changed meanwhile. */
  displacedNotice: string;
}

/**
 * Where a text passes between its editor and the program. An editor that is drawn anew while something is unsaved goes
 * on with what the last one has shown and sent.
 */
class TextDesk {
  /** Each request about a text builds on the one before: a save says from which text the writer has gone on. */
  readonly inTurn = requestQueue();
  /** The text that the editor has shown last, or has sent. */
  shown: EditorValue;
  /** The text of which the writer makes theirs, whatever has come since, and its date. */
  base: EditorValue;
  basedOn: string | undefined;

  constructor(public stored: StoredText) {
    this.show();
  }

  /** An answer may come late: the newer text stays. */
  take(stored: StoredText) {
    if (stored.updatedAt >= this.stored.updatedAt) this.stored = stored;
  }

  show(basedOn = this.stored.updatedAt) {
    this.shown = this.stored.text;
    this.base = this.stored.text;
    this.basedOn = basedOn;
  }
}

/** Two keys mark a whole text, and the next letter takes its place. */
const muchText = 500;

const ownText = (editor: Editor | null) => editor && writersDocument(editor.state);

const desks = new WeakMap<EditSaver<EditorValue>, TextDesk>();

function deskOf(autosaver: EditSaver<EditorValue>, stored: StoredText): TextDesk {
  const desk = desks.get(autosaver) ?? new TextDesk(stored);
  desks.set(autosaver, desk);
  return desk;
}

/** As it is before anybody writes in it. */
export function isEmptyText(text: EditorValue): boolean {
  const { content = [] } = toEditorDocument(text);
  return (
    content.length <= 1 && content.every(({ type, content: words }) => type === 'paragraph' && !words?.length)
  );
}

/** An empty text is stored in more than one way. */
const saysTheSame = (one: EditorValue, other: EditorValue) =>
  isSameValue(one, other) || (isEmptyText(one) && isEmptyText(other));

/**
 * The way of a text from the writer's keys to the program, and back when it changed elsewhere. Scenes, notes and the
 * texts of the codex all go it.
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

  const changeOf = (how: Partial<TextChange>) => ({ ...how, known: desk.base, basedOn: desk.basedOn });
  const goOnFrom = (base: EditorValue) => {
    desk.base = base;
    autosaver.keepRequest();
  };
  const save = async (text: EditorValue, how: Partial<TextChange>) => {
    const { base } = desk;
    const saving = options.save(text, changeOf(how));
    desk.shown = text;
    // What is typed meanwhile has gone on from this text.
    goOnFrom(text);
    saving.catch(() => goOnFrom(base));
    const { hasDisplacedText, ...saved } = await saving;
    const isOwn = saysTheSame(saved.text, text);
    // What others have put beside it is still to come into the editor.
    if (isOwn) desk.basedOn = saved.updatedAt;
    desk.take(isOwn ? { ...saved, text } : saved);
    if (hasDisplacedText) notify(displacedNotice, { type: 'info' });
  };
  const autosaver = useAutosaver<EditorValue>({
    ...options,
    stored: stored.text,
    isSame: isSameValue,
    save: (text, undoGroupId, stepped) => desk.inTurn(() => save(text, { undoGroupId, stepped })),
    asRequest: (text, undoGroupId, stepped) => options.asRequest(text, changeOf({ undoGroupId, stepped })),
    onSettled() {
      options.onSettled?.();
      showStored();
    },
  });
  const desk = deskOf(autosaver, stored);
  /** Also what could not be saved when the text was last on screen. */
  const [initial] = useState(autosaver.value);

  const show = () => {
    const isShown = saysTheSame(desk.stored.text, desk.shown);
    desk.show();
    // The writer may have left the page meanwhile.
    if (!isShown && editor && !editor.isDestroyed) replaceDocument(editor, desk.stored.text ?? '');
  };
  const showStored = () => {
    if (!editor || editor.isDestroyed || editor.view.composing || desk.stored.text === desk.shown) return;
    if (autosaver.isUnsaved) desk.inTurn(async () => takeStored(editor)).catch(console.error);
    else show();
  };
  /** What the writer has just typed stands. Where that leaves no room for the other text, their save keeps it. */
  const takeStored = (editor: Editor) => {
    if (editor.isDestroyed || editor.view.composing || !autosaver.isUnsaved) return;
    if (saysTheSame(desk.stored.text, desk.base)) return;
    const isWhole = mergeChanges(editor, desk.base ?? '', desk.stored.text ?? '');
    desk.show(isWhole ? desk.stored.updatedAt : desk.basedOn);
    autosaver.keepRequest();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks when a text has arrived
  useEffect(() => {
    desk.take(stored);
    showStored();
  }, [stored.text, editor]);

  usePageEvent('tamberlyn:storyRestored', ({ entries, waitFor }) => {
    const isMeant = entries.some(
      ({ entityType, entityId }) => entityType === thing.entityType && entityId === thing.entityId,
    );
    if (isMeant) waitFor(takeRestored());
  });
  const takeRestored = async () => {
    const restored = await read();
    // The undo may have been about another field.
    if (!restored || autosaver.isUnsaved || saysTheSame(restored.text, desk.stored.text)) return;
    autosaver.discard();
    desk.take(restored);
    show();
  };

  const own = useRef(ownText(null));
  const takeStep = useHistorySteps(editor);
  return {
    initial,
    editor,
    autosaver,
    inTurn: desk.inTurn,
    onEditorReady(ready: Editor | null) {
      own.current = ownText(ready);
      setEditor(ready);
    },
    /** Answers whether the editor's own history has led there. A step within a text that is not accepted yet is none. */
    change(text: EditorDocument): HistoryStep | undefined {
      const before = own.current;
      const now = ownText(editor);
      own.current = now;
      const taken = takeStep();
      const step = before && now?.eq(before) ? undefined : taken;
      if (!step && before && now && before.content.size - now.content.size > muchText) beforeCut(autosaver);
      autosaver.change(text, step);
      return step;
    },
    /** Saves the text as it is now as a step of its own. */
    apply: (applied: AppliedChange) => {
      const text = autosaver.value;
      return desk.inTurn(() => save(text, { applied }));
    },
    showStored,
  };
}
