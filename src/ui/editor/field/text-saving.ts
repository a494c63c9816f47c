import type { Editor } from '@tiptap/core';
import { useEffect, useState } from 'react';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import type { ChangedThing } from '#shared/records/undo';
import { type AutosaveOptions, useAutosaver } from '../../kit/autosave';
import { isSameValue } from '../../kit/same-value';
import { usePageEvent } from '../../kit/window-events';
import { documentJson, type HostedValue, replaceDocument } from '../hosted-document';
import { writersDocument } from '../model-at-work';
import { useHistorySteps } from '../transactions';

interface TextSavingOptions
  extends Pick<AutosaveOptions<HostedValue>, 'statusKey' | 'stored' | 'save' | 'asRequest' | 'onFailure'> {
  /** What the text belongs to. */
  thing: ChangedThing;
  /** Asks the program for the text, after an undo that changed the thing. */
  read: () => Promise<HostedValue>;
}

/** As it is before anybody writes in it. */
export function isEmptyText(text: HostedValue): boolean {
  const { content = [] } = toEditorDocument(text);
  return (
    content.length <= 1 && content.every(({ type, content: words }) => type === 'paragraph' && !words?.length)
  );
}

function isShown(editor: Editor, text: HostedValue): boolean {
  const shown = documentJson(writersDocument(editor.state));
  return isSameValue(shown, text) || (isEmptyText(shown) && isEmptyText(text));
}

/** Properties for the field of a text that belongs to a note or a lore entry, and saves itself. */
export function useTextSaving({ thing, read, ...options }: TextSavingOptions) {
  const { stored } = options;
  const autosaver = useAutosaver<HostedValue>({ ...options, isSame: isSameValue });
  /** At first also what could not be saved when the text was last on screen. */
  const [value, setValue] = useState(autosaver.value);
  const [editor, setEditor] = useState<Editor | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks when a text has arrived
  useEffect(() => {
    if (autosaver.isUnsaved) return;
    // Not `stored` itself: what has been typed and saved since is newer.
    const { value: latest } = autosaver;
    setValue(latest);
    // A text that another author has changed reaches the writer where they stand in it: the next key would undo it.
    if (editor?.isFocused && !editor.view.composing && !isShown(editor, latest))
      replaceDocument(editor, latest ?? '');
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
    if (editor && !editor.isDestroyed) replaceDocument(editor, restored ?? '');
  };
  return {
    value,
    onChange: (text: EditorDocument) => autosaver.change(text, takeStep()),
    onEditorReady: setEditor,
    editor,
  };
}
