/** The deletions under way on this page, by scene id. These promises never reject. */
const deletions = new Map<string, Promise<unknown>>();

/** Deletes scenes. Saves of their texts wait until that is done, so that an undo can restore the newest text. */
export async function deletingScenes<Result>(
  sceneIds: readonly string[],
  work: () => Promise<Result>,
): Promise<Result> {
  const deletion = Promise.resolve().then(work);
  const end = deletion.catch(() => undefined);
  for (const id of sceneIds) deletions.set(id, end);
  try {
    return await deletion;
  } finally {
    for (const id of sceneIds) if (deletions.get(id) === end) deletions.delete(id);
  }
}

export const isSceneBeingDeleted = (sceneId: string): boolean => deletions.has(sceneId);

export const endOfDeletion = (sceneId: string): Promise<unknown> | undefined => deletions.get(sceneId);
