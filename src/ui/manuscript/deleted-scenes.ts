/** Scenes whose deletion is under way on this page: whether it succeeds, by scene id. */
const deletions = new Map<string, Promise<boolean>>();

/** Runs a deletion of these scenes. Saves of their texts wait for it, and are needed only when it fails. */
export async function deletingScenes<Result>(
  sceneIds: readonly string[],
  work: () => Promise<Result>,
): Promise<Result> {
  const deletion = Promise.resolve().then(work);
  const outcome = deletion.then(
    () => true,
    () => false,
  );
  for (const id of sceneIds) deletions.set(id, outcome);
  try {
    return await deletion;
  } finally {
    for (const id of sceneIds) if (deletions.get(id) === outcome) deletions.delete(id);
  }
}

export const isSceneBeingDeleted = (sceneId: string): boolean => deletions.has(sceneId);

/** True when the scene went away; false at once for a scene that stays. */
export const wasSceneDeleted = (sceneId: string): Promise<boolean> =>
  deletions.get(sceneId) ?? Promise.resolve(false);
