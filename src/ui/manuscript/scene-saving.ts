import type { Editor } from '@tiptap/core';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import type { EditorDocument } from '#shared/documents/index';
import { replaceDocument } from '../editor/hosted-document';
import { endOfDeletion } from '../novel/deleted-scenes';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import { isSameText, type SceneContent } from '../novel/scene-texts';
import { useHistoryRefresh } from '../novel/structure-actions';
import { type Autosave, useAutosaver } from '../shell/autosave';
import { bridge } from '../shell/bridge';
import { useSavingRegister } from '../shell/SavingStatusProvider';
import { usePageEvent } from '../shell/window-events';
import { afterSceneSaved } from './places';
import { SceneRevisionKeeper } from './scene-revisions';

const saveAfter = 2000;

/** The way of a scene's text from the writer's keys to the program, and back when it changed elsewhere. */
export function useSceneSaving(sceneId: string, stored: SceneContent, editor: Editor | null) {
  const { texts } = useNovelEditor();
  const reportFailure = useFailureNotice(sceneId);
  const notify = useNotify();
  /** The stored text that the editor has shown, or has made. */
  const shown = useRef(stored);
  /** Its date. What the writer makes of it is based on that, whatever has come since. */
  const basedOn = useRef(texts.dateOf(sceneId));

  const inTurn = useOneByOne();
  const autosaver = useAutosaver<SceneContent>({
    statusKey: sceneId,
    stored,
    delay: saveAfter,
    save: inTurn(async (content) => {
      shown.current = content;
      if (isSameText(content, texts.stored(sceneId))) return texts.saved(sceneId, content);
      await endOfDeletion(sceneId);
      const { data } = await bridge.scenes.update(sceneId, { content, __basedOn: basedOn.current });
      basedOn.current = data.updatedAt;
      texts.saved(sceneId, content, data.updatedAt);
      if (data.hasDisplacedText) notify('novels.notices.textDisplaced', { type: 'info' });
      reportFailure(null);
      for (const tell of afterSceneSaved) tell(sceneId);
    }),
    onFailure: reportFailure,
  });
  /** Also what could not be saved when the scene was last on screen. */
  const [initial] = useState(autosaver.value);

  /** Never while the writer or the AI is at work in the scene: then the text waits until they leave. */
  const showStored = () => {
    const text = texts.stored(sceneId) ?? null;
    if (!editor || text === shown.current || autosaver.isUnsaved || editor.isFocused || isStreaming(editor))
      return;
    shown.current = text;
    basedOn.current = texts.dateOf(sceneId);
    replaceDocument(editor, text ?? emptyText);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks when a text has arrived
  useEffect(showStored, [stored]);

  usePageEvent('tamberlyn:storyRestored', async ({ entries }) => {
    if (!entries.some(({ entityType, entityId }) => entityType === 'scene' && entityId === sceneId)) return;
    const [restored] = (await bridge.scenes.getTexts([sceneId])).data;
    // The undo may have been about the summary or another field.
    if (!restored || isSameText(restored.content, texts.stored(sceneId))) return;
    shown.current = restored.content;
    basedOn.current = restored.updatedAt;
    texts.restored(restored);
    autosaver.discard();
    // The writer may have left the page meanwhile.
    if (editor && !editor.isDestroyed) replaceDocument(editor, restored.content ?? emptyText);
  });

  const revisions = useRevisions(sceneId, autosaver);
  return {
    initial,
    change(content: EditorDocument) {
      revisions.changed(editor?.state.doc.content.size);
      texts.typed(sceneId, content);
      autosaver.change(content);
    },
    enter: () => revisions.entered(editor?.state.doc.content.size),
    leave() {
      revisions.left();
      showStored();
    },
  };
}

const emptyText: EditorDocument = { type: 'doc', content: [{ type: 'paragraph' }] };
const isStreaming = ({ view }: Editor) => view.dom.querySelector('[data-ai-call]') !== null;

function useRevisions(sceneId: string, autosaver: Autosave<SceneContent>): SceneRevisionKeeper {
  const { registerSaveHandler } = useSavingRegister();
  const onKept = useHistoryRefresh();
  const revisions = useMemo(
    () =>
      new SceneRevisionKeeper({
        sceneId,
        latest: () => autosaver.value,
        save: autosaver.flush,
        saveAsItWas: (content) => autosaver.options.save(content, crypto.randomUUID()),
        onKept,
      }),
    [sceneId, autosaver, onKept],
  );
  useEffect(() => {
    const unregister = registerSaveHandler(`${sceneId}:revision`, () => revisions.keepLatest());
    return () => {
      unregister();
      revisions.dispose();
    };
  }, [sceneId, revisions, registerSaveHandler]);
  usePageEvent('tamberlyn:sceneLocalHistory', (event) => {
    if (event.sceneId === sceneId) revisions.stepsThroughOwnHistory();
  });
  usePageEvent('tamberlyn:sceneAiApplied', (event) => {
    if (event.sceneId === sceneId) revisions.aiApplied(event.undoGroupId, event.textBefore);
  });
  return revisions;
}

/** Each save says on which text it is based, which it learns from the answer to the one before. */
function useOneByOne() {
  const last = useRef<Promise<unknown>>(undefined);
  return (save: (content: SceneContent) => Promise<void>) => (content: SceneContent) => {
    const turn = Promise.resolve(last.current).then(() => save(content));
    last.current = turn.catch(() => undefined);
    return turn;
  };
}

/** Tells the writer once that a text is not safe, however often saving it is tried. */
function useFailureNotice(sceneId: string) {
  const notify = useNotify();
  const hasFailed = useRef(false);
  return (message: string | null) => {
    if (message !== null) {
      console.error(`Failed to save scene ${sceneId}:`, message);
      if (!hasFailed.current)
        notify('novels.notices.sceneFailed', { type: 'error', messageArgs: { message } });
    }
    hasFailed.current = message !== null;
  };
}
