import type { Editor } from '@tiptap/core';
import type { Schema } from '@tiptap/pm/model';
import { useEffect, useState } from 'react';
import { useNotify } from 'react-admin';
import type { UnsentRequest } from '#shared/channels/unsent-requests';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import type { ChangedThing } from '#shared/records/undo';
import { type AutosaveOptions, type EditSaver, type HistoryStep, useAutosaver } from '../../kit/autosave';
import { lineOfRequests } from '../../kit/in-turn';
import { isSameValue } from '../../kit/same-value';
import { usePageEvent } from '../../kit/window-events';
import { documentJson, type HostedValue, joinTexts, replaceDocument, takeChanges } from '../hosted-document';
import { storedDocument } from '../model-at-work';
import { useHistorySteps } from '../transactions';

/** The program puts beside the text what others have changed in the known one, if nobody has done so before. */
type TextChange = [text: HostedValue, undoGroupId: string, known: HostedValue, stepped?: HistoryStep];

interface TextSavingOptions extends Pick<AutosaveOptions<HostedValue>, 'statusKey' | 'stored' | 'onFailure'> {
  save: (...change: TextChange) => Promise<unknown>;
  /** What would be sent for a page that goes away. */
  asRequest: (...change: TextChange) => UnsentRequest | undefined;
  /** What the text belongs to. */
  thing: ChangedThing;
  /** Asks the program for the text as it is by now. Undefined when the thing is gone. */
  read: () => Promise<HostedValue>;
}

/** Where a text passes between its field and the program. A field that is drawn anew goes on with it. */
class FieldDesk {
  readonly inTurn = lineOfRequests();
  /** Of the editor, which gives it up when it goes. */
  schema: Schema | undefined;
  /** @param base The stored text from which the writer has gone on. */
  constructor(public base: HostedValue) {}
}

const desks = new WeakMap<EditSaver<HostedValue>, FieldDesk>();

function deskOf(autosaver: EditSaver<HostedValue>): FieldDesk {
  const desk = desks.get(autosaver) ?? new FieldDesk(autosaver.value);
  desks.set(autosaver, desk);
  return desk;
}

/** As it is before anybody writes in it. */
export function isEmptyText(text: HostedValue): boolean {
  const { content = [] } = toEditorDocument(text);
  return (
    content.length <= 1 && content.every(({ type, content: words }) => type === 'paragraph' && !words?.length)
  );
}

/** An empty text is stored in more than one way. */
const saysTheSame = (one: HostedValue, other: HostedValue) =>
  isSameValue(one, other) || (isEmptyText(one) && isEmptyText(other));

const isShown = (editor: Editor, text: HostedValue) =>
  saysTheSame(documentJson(storedDocument(editor.state)), text);

/** Puts what another author has changed while the writer typed beside their words, there and in what is saved. */
function bringNews(desk: FieldDesk, editor: Editor, own: HostedValue, present: HostedValue) {
  const { base, schema } = desk;
  try {
    const joined = joinTexts(schema!, base, own, present);
    const isShown = !editor.isDestroyed && !editor.view.composing;
    if (isShown) takeChanges(editor, base, present);
    if (isShown) desk.base = present;
    // What could not be shown yet is still news for the next save.
    return { ...joined, nextBase: isShown ? joined.text : own };
  } catch (error) {
    console.error('Another author’s changes could not be brought into a text', error);
    return { text: own, isWhole: false, nextBase: own };
  }
}

/** Properties for the field of a text that belongs to a note or a lore entry, and saves itself. */
export function useTextSaving({ thing, read, ...options }: TextSavingOptions) {
  const { stored } = options;
  const notify = useNotify();
  const goOnFrom = (base: HostedValue) => {
    desk.base = base;
    autosaver.keepWords();
  };
  /** What is typed while the program stores a text has gone on from that one. */
  const store = async (next: HostedValue, ...change: TextChange) => {
    const { base } = desk;
    const storing = options.save(...change);
    goOnFrom(next);
    try {
      await storing;
    } catch (error) {
      goOnFrom(base);
      throw error;
    }
  };
  const save = async (text: HostedValue, undoGroupId: string, stepped?: HistoryStep) => {
    // Of a draft there is nothing to read yet.
    const present = thing.entityId ? await read() : undefined;
    if (editor && present !== undefined && !saysTheSame(present, desk.base)) {
      const { text: both, isWhole, nextBase } = bringNews(desk, editor, text, present);
      await store(nextBase, both, undoGroupId, present);
      if (!isWhole) notify('editor.textDisplaced', { type: 'info' });
    } else if (present === undefined || !isSameValue(text, present))
      await store(text, text, undoGroupId, desk.base, stepped);
    else desk.base = text;
  };
  const autosaver = useAutosaver<HostedValue>({
    ...options,
    isSame: isSameValue,
    save: (...change) => desk.inTurn(() => save(...change)),
    asRequest: (text, undoGroupId, stepped) => options.asRequest(text, undoGroupId, desk.base, stepped),
  });
  const desk = deskOf(autosaver);
  /** At first also what could not be saved when the text was last on screen. */
  const [value, setValue] = useState(autosaver.value);
  const [editor, setEditor] = useState<Editor | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks when a text has arrived
  useEffect(() => {
    // The next save finds it.
    if (autosaver.isUnsaved || (editor?.isFocused && editor.view.composing)) return;
    // Not `stored` itself: what has been typed and saved since is newer.
    const { value: latest } = autosaver;
    setValue(latest);
    desk.base = latest;
    // A text that another author has changed reaches the writer where they stand in it: the next key would undo it.
    if (editor?.isFocused && !isShown(editor, latest)) replaceDocument(editor, latest ?? '');
  }, [autosaver, stored]);

  const takeStep = useHistorySteps(editor);
  usePageEvent('tamberlyn:storyRestored', ({ entries, waitFor }) => {
    const isMeant = entries.some(
      ({ entityType, entityId }) => entityType === thing.entityType && entityId === thing.entityId,
    );
    if (isMeant) waitFor(takeRestored());
  });
  const takeRestored = async () => {
    const restored = await read();
    if (autosaver.isUnsaved) return;
    autosaver.discard();
    desk.base = restored;
    if (editor && !editor.isDestroyed) replaceDocument(editor, restored ?? '');
  };
  return {
    value,
    onChange: (text: EditorDocument) => autosaver.change(text, takeStep()),
    onEditorReady(ready: Editor | null) {
      if (ready) desk.schema = ready.schema;
      setEditor(ready);
    },
    editor,
  };
}
