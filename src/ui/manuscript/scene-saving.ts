/*
 * Connects the text editor of a scene with the program and with the novel's shared texts. Typed
 * text goes through `useTextSync`, which calls the functions given here to save, read back and
 * report failures. Each save marks that a revision is needed, and the next pause, departure or
 * unmount asks for it once.
 */
import { useEffect, useRef } from 'react';
import { useNotify } from 'react-admin';
import { scenes } from '#shared/channels/structure';
import { packKnownText } from '#shared/documents/changed-blocks';
import type { EditorDocument } from '#shared/documents/index';
import { isSameValue } from '#shared/same-value';
import { useTextSync } from '../editor/text-sync';
import { bridge } from '../kit/bridge';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { requestOf } from '../kit/saving/unsent-requests';
import { usePageEvent } from '../kit/window-events';
import { useLatestNovel } from '../novel/NovelEditorProvider';
import type { SceneContent } from '../novel/scene-texts';

const saveAfter = 2000;

/** Saves the text of a scene, and asks the program for a revision of it when the writer pauses. */
export function useSceneSaving(sceneId: string, stored: SceneContent) {
  const { texts } = useLatestNovel();
  const notify = useNotify();
  // Set by every save and cleared by `keepRevision`, so several saves in a row lead to one
  // revision.
  const needsRevision = useRef(false);
  const sync = useTextSync({
    statusKey: sceneId,
    thing: { entityType: 'scene', entityId: sceneId },
    stored: { text: stored, updatedAt: texts.dateOf(sceneId) ?? '' },
    delay: saveAfter,
    reportsSteps: true,
    displacedNotice: 'novels.notices.textDisplaced',
    // A step that belongs to an undo group, such as an applied AI text, does not count as typed.
    isTyped: ({ actionType, groupId }) => actionType === 'scene.content.revision' && !groupId,
    async save(content, change) {
      needsRevision.current = true;
      const { data } = await bridge.scenes.update(sceneId, packKnownText({ content, ...change }));
      const { updatedAt, hasJoinedText, hasDisplacedText } = data;
      // When the program has joined texts, its answer replaces what was sent, both in the shared
      // texts and in the result.
      const text = (hasJoinedText ? data.content : content) as SceneContent;
      texts.saved(sceneId, text, updatedAt);
      return { text, updatedAt, hasDisplacedText };
    },
    asRequest: (content, change) => requestOf(scenes.update, sceneId, { content, ...change }),
    async read() {
      const [restored] = (await bridge.scenes.getTexts([sceneId])).data;
      // The undo may have changed only the summary or another field.
      const isNew = restored && !isSameValue(restored.content, texts.stored(sceneId));
      // Unsaved typing keeps the shared texts as they are, but the restored text is still
      // returned. `autosaver` is declared further down, so this must not run before `useTextSync`
      // has returned.
      if (isNew && !autosaver.isUnsaved) texts.restored(restored);
      return restored && { text: restored.content, updatedAt: restored.updatedAt };
    },
    onFailure(message) {
      console.error(`Failed to save scene ${sceneId}:`, message);
      notify('novels.notices.sceneFailed', { type: 'error', messageArgs: { message } });
    },
    onSettled() {
      if (!autosaver.isUnsaved) texts.settled(sceneId);
    },
    keepStep: () => void keepRevision(),
  });
  const { autosaver, editor } = sync;

  /**
   * Has the program store a revision of the saved text. This runs when the writer pauses or is about to delete much
   * text.
   */
  const keepRevision = async () => {
    // Comes before the check, so it happens even when no revision is needed.
    autosaver.saveAsStep();
    if (!needsRevision.current) return;
    // Cleared before the request, so that a save during the wait can ask for another revision.
    needsRevision.current = false;
    await bridge.sceneRevisions.storeTyped().catch(console.error);
  };
  const { registerSaveHandler } = useSavingRegister();
  // biome-ignore lint/correctness/useExhaustiveDependencies: all of it belongs to the scene
  useEffect(() => {
    // Saving that does not end a step leaves the revision for later.
    const unregister = registerSaveHandler(`${sceneId}:revision`, (endsStep) => endsStep && keepRevision());
    return () => {
      unregister();
      void keepRevision();
    };
  }, [sceneId, autosaver, registerSaveHandler]);
  usePageEvent('tamberlyn:sceneAiApplied', ({ sceneId: id, undoGroupId, textBefore, continues }) => {
    // The event names its scene, and the hooks of other scenes ignore it.
    if (id === sceneId) sync.apply({ source: 'ai', undoGroupId, textBefore, continues });
  });

  return {
    initial: sync.initial,
    editor,
    onEditorReady: sync.onEditorReady,
    change(content: EditorDocument) {
      texts.typed(sceneId, content);
      const direction = sync.change(content);
      // Without a direction the undo history is not told of the change.
      if (direction)
        bridge.undoHistory.syncSceneRevision({ sceneId, content, direction }).catch(console.error);
    },
    leave() {
      // `keepRevision` runs up to its first `await` here, so the step is saved before the stored
      // text is shown.
      void keepRevision();
      sync.showStored();
    },
  };
}
