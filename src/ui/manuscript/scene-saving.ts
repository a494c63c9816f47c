import type { Editor } from '@tiptap/core';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { scenes } from '#shared/channels/structure';
import type { EditorDocument } from '#shared/documents/index';
import type { AppliedChange } from '#shared/records/revisions';
import { replaceDocument, takeChanges } from '../editor/hosted-document';
import { writersDocument } from '../editor/model-at-work';
import { useHistorySteps } from '../editor/transactions';
import { type HistoryStep, useAutosaver } from '../kit/autosave';
import { bridge } from '../kit/bridge';
import { requestOf } from '../kit/last-words';
import { useSavingRegister } from '../kit/SavingStatusProvider';
import { isSameValue } from '../kit/same-value';
import { usePageEvent } from '../kit/window-events';
import { useLatestNovel } from '../novel/NovelEditorProvider';
import type { SceneContent } from '../novel/scene-texts';
import { useHistoryRefresh } from '../novel/structure-actions';

const saveAfter = 2000;
/** Two keys mark a whole scene, and the next letter takes its place. */
const muchText = 500;

/** The way of a scene's text from the writer's keys to the program, and back when it changed elsewhere. */
export function useSceneSaving(sceneId: string, stored: SceneContent, editor: Editor | null) {
  const { texts } = useLatestNovel();
  const notify = useNotify();
  const desk = texts.deskOf(sceneId);
  const { inTurn } = desk;

  const asPatch = (content: SceneContent, __stepped?: HistoryStep, __applied?: AppliedChange) => ({
    content,
    __stepped,
    __applied,
    __basedOn: desk.basedOn,
    __known: desk.base,
  });
  const goOnFrom = (base: SceneContent | undefined) => {
    desk.base = base;
    autosaver.keepWords();
  };
  const save = async (content: SceneContent, ...how: [HistoryStep?, AppliedChange?]) => {
    desk.shown = content;
    const { base } = desk;
    const saving = bridge.scenes.update(sceneId, asPatch(content, ...how));
    desk.isInNoVersion = true;
    // What is typed meanwhile has gone on from this text.
    goOnFrom(content);
    saving.catch(() => goOnFrom(base));
    const { data } = await saving;
    // What others have put beside it is still to come into the editor.
    if (!data.hasJoinedText) desk.basedOn = data.updatedAt;
    texts.saved(sceneId, data.hasJoinedText ? (data.content as SceneContent) : content, data.updatedAt);
    if (data.hasDisplacedText) notify('novels.notices.textDisplaced', { type: 'info' });
  };
  const autosaver = useAutosaver<SceneContent>({
    statusKey: sceneId,
    stored,
    delay: saveAfter,
    isSame: isSameValue,
    tellsOfSteps: true,
    save: (content, _undoGroupId, stepped) => inTurn(() => save(content, stepped)),
    asRequest: (content, _undoGroupId, stepped) =>
      requestOf(scenes.update, sceneId, asPatch(content, stepped)),
    onFailure(message) {
      console.error(`Failed to save scene ${sceneId}:`, message);
      notify('novels.notices.sceneFailed', { type: 'error', messageArgs: { message } });
    },
    onSettled() {
      texts.settled(sceneId);
      showStored();
    },
  });
  /** Also what could not be saved when the scene was last on screen. */
  const [initial] = useState(() => {
    if (!autosaver.isUnsaved) desk.show(stored, texts.dateOf(sceneId));
    return autosaver.value;
  });

  const show = (text: SceneContent, date: string | undefined) => {
    desk.show(text, date);
    // The writer may have left the page meanwhile.
    if (editor && !editor.isDestroyed) replaceDocument(editor, text ?? emptyText);
  };
  const showStored = () => {
    const text = texts.stored(sceneId) ?? null;
    if (!editor || editor.isDestroyed || editor.view.composing || text === desk.shown) return;
    if (autosaver.isUnsaved) inTurn(async () => takeStored(editor)).catch(console.error);
    else show(text, texts.dateOf(sceneId));
  };
  /** What the writer has just typed stands. Where that leaves no room for the other text, their save keeps it. */
  const takeStored = (editor: Editor) => {
    const text = texts.stored(sceneId) ?? null;
    const { base } = desk;
    if (editor.isDestroyed || editor.view.composing || !autosaver.isUnsaved) return;
    if (base === undefined || text === base) return;
    const isWhole = takeChanges(editor, base ?? emptyText, text ?? emptyText);
    desk.show(text, isWhole ? texts.dateOf(sceneId) : desk.basedOn);
    autosaver.keepWords();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks when a text has arrived
  useEffect(showStored, [stored]);

  usePageEvent('tamberlyn:storyRestored', ({ entries, waitFor }) => {
    if (!entries.some(({ entityType, entityId }) => entityType === 'scene' && entityId === sceneId)) return;
    waitFor(takeRestored());
  });
  const takeRestored = async () => {
    const [restored] = (await bridge.scenes.getTexts([sceneId])).data;
    // The undo may have been about the summary or another field.
    if (!restored || isSameValue(restored.content, texts.stored(sceneId)) || autosaver.isUnsaved) return;
    texts.restored(restored);
    autosaver.discard();
    show(restored.content, restored.updatedAt);
  };

  /** The program makes a version of what it has by then: the writer pauses here, or is about to take much of it away. */
  const keepVersion = () => {
    if (!autosaver.isUnsaved && !desk.isInNoVersion) return;
    autosaver.saveAsItWas();
    return inTurn(async () => {
      if (!desk.isInNoVersion) return;
      desk.isInNoVersion = false;
      await bridge.sceneRevisions.keepTyped();
      refreshHistory();
    }).catch(console.error);
  };
  const { registerSaveHandler } = useSavingRegister();
  // biome-ignore lint/correctness/useExhaustiveDependencies: all of it belongs to the scene
  useEffect(() => {
    const unregister = registerSaveHandler(`${sceneId}:version`, keepVersion);
    return () => {
      unregister();
      void keepVersion();
    };
  }, [sceneId, autosaver, registerSaveHandler]);
  const apply = (change: AppliedChange) => {
    const text = autosaver.value;
    inTurn(() => save(text, undefined, change)).then(refreshHistory, console.error);
  };
  usePageEvent('tamberlyn:sceneAiApplied', ({ sceneId: id, undoGroupId, textBefore, continues }) => {
    if (id === sceneId) apply({ source: 'ai', undoGroupId, textBefore, continues });
  });
  usePageEvent('tamberlyn:scenesChangedTogether', ({ undoGroupId, textsBefore }) => {
    const textBefore = textsBefore.get(sceneId);
    if (textBefore) apply({ source: 'auto', undoGroupId, textBefore });
  });

  const size = useRef(0);
  const takeStep = useHistorySteps(editor);
  const refreshHistory = useHistoryRefresh();
  return {
    initial,
    change(content: EditorDocument) {
      const direction = takeStep();
      const sizeBefore = size.current;
      size.current = sizeOf(editor);
      if (!direction && sizeBefore - size.current > muchText) keepVersion();
      texts.typed(sceneId, content);
      autosaver.change(content, direction);
      if (!direction) return;
      const step = { sceneId, content, direction };
      inTurn(() => bridge.undoHistory.syncSceneRevision(step)).then(refreshHistory, console.error);
    },
    enter() {
      size.current = sizeOf(editor);
    },
    leave() {
      keepVersion();
      showStored();
    },
  };
}

const emptyText: EditorDocument = { type: 'doc', content: [{ type: 'paragraph' }] };
/** Of the writer's own text. */
const sizeOf = (editor: Editor | null) => (editor ? writersDocument(editor.state).content.size : 0);
