/*
 * Pairs each edit of a scene with the request that stores it, and passes both to the outline's
 * pending changes. `useSceneLinks` builds on `useSceneChange`: its functions put a complete new
 * list into the outline, while the request creates or deletes a single link.
 */
import { useCallback } from 'react';
import { useNotify } from 'react-admin';
import type { Label } from '#shared/records/labels';
import { bridge } from '../kit/bridge';
import type { ChangeOptions } from '../kit/records/pending-changes';
import { type StructureScene, useOutlineChange } from './novel-structure';
import { withPartFields } from './structure-changes';

/** Returns a function that sends a change of a scene, and shows the changed fields at once. */
export function useSceneChange(sceneId: string) {
  const changeOutline = useOutlineChange();
  // A failed request is not handled here, so callers attach their own `catch`, as `link` does.
  return useCallback(
    (fields: Partial<StructureScene>, request: () => Promise<unknown>, options?: ChangeOptions) =>
      changeOutline(withPartFields('scene', sceneId, fields), request, options),
    [sceneId, changeOutline],
  );
}

export function useSceneLinks({ id: sceneId, labels, manuallyAddedLoreEntryIds: entryIds }: StructureScene) {
  const notify = useNotify();
  const changeScene = useSceneChange(sceneId);
  // `failure` is a text key without its prefix: `loreMenu.assignError` becomes
  // `novels.loreMenu.assignError`. The returned promise is fulfilled even after a failure, since
  // the notice has dealt with it.
  const link = (fields: Partial<StructureScene>, request: () => Promise<unknown>, failure: string) =>
    changeScene(fields, request).catch(() => notify(`novels.${failure}`, { type: 'error' }));
  const addLabel = (label: Label) =>
    link(
      { labels: [...labels, label] },
      () => bridge.scenesToLabels.create({ sceneId, labelId: label.id }),
      'labelMenu.assignError',
    );
  // A link is deleted by a key made of both ids: scene `s1` and label `l2` give `s1:l2`.
  const removeLabel = (labelId: string) =>
    link(
      { labels: labels.filter(({ id }) => id !== labelId) },
      () => bridge.scenesToLabels.delete(`${sceneId}:${labelId}`),
      'sceneCard.labels.removeError',
    );
  const addEntry = (loreEntryId: string) =>
    link(
      { manuallyAddedLoreEntryIds: [...entryIds, loreEntryId] },
      () => bridge.scenesToLoreEntries.create({ sceneId, loreEntryId }),
      'loreMenu.assignError',
    );
  const removeEntry = (loreEntryId: string) =>
    link(
      { manuallyAddedLoreEntryIds: entryIds.filter((id) => id !== loreEntryId) },
      () => bridge.scenesToLoreEntries.delete(`${sceneId}:${loreEntryId}`),
      'loreMenu.unassignError',
    );
  return { addLabel, removeLabel, addEntry, removeEntry };
}
