/*
 * Creates new chapters in one act and moves existing scenes into them, in the order the model
 * gives. All ids are checked and the present chapter of each scene is noted before the first
 * write. Then the chapters are created and filled one after the other. Old chapters of that act
 * without scenes are removed last, if asked and confirmed, since only then is it known which ones
 * are empty.
 */
import { z } from 'zod';
import { type EditingCall, editingTool, requireConfirmation } from '../tool';
import {
  ensureFirstAct,
  findActiveAct,
  findChaptersOfScenes,
  listActiveChapters,
  listActiveScenes,
  requireStructureMode,
} from './novel';

export const splitScenesIntoChapters = editingTool({
  name: 'split_scenes_into_chapters',
  description: 'Create chapter buckets and move existing scenes into them.',
  input: z.object({
    actId: z.string().optional(),
    chapters: z
      .array(
        z.object({
          title: z.string().nullish(),
          numerate: z.boolean().default(true),
          sceneIds: z.array(z.string()).min(1),
        }),
      )
      .min(1),
    removeEmptyChapters: z.boolean().default(false),
    confirm: z.boolean().default(false),
  }),
  run({ actId: wantedActId, chapters, removeEmptyChapters, confirm }, call) {
    const errorMessage = 'Chapter splitting is not available in scenes-only mode.';
    requireStructureMode(call, ['acts_chapters_scenes', 'chapters_scenes'], errorMessage);
    if (removeEmptyChapters && !confirm) requireConfirmation('remove empty chapters after splitting scenes');
    const actId = wantedActId === undefined ? ensureFirstAct(call) : findActiveAct(call, wantedActId).id;
    const sceneIds = chapters.flatMap((chapter) => chapter.sceneIds);
    // A repeated id makes the set smaller than the list: a in one chapter and b, a in the next are
    // three ids but two different ones. The check spans all chapters, as a scene can end up in
    // only one.
    if (new Set(sceneIds).size < sceneIds.length)
      throw new Error('Each scene id can appear only once in split_scenes_into_chapters.');
    // Read before any move. The map stays right during the moves, because no scene is moved twice.
    const chapterOf = findChaptersOfScenes(call, sceneIds);

    const values = chapters.map(({ title, numerate }) => ({ actId, title: title ?? undefined, numerate }));
    const createdChapterIds = call.chapters.createAll(values, call.options).map(({ id }) => id);
    createdChapterIds.forEach((id, index) => {
      moveScenes(call, id, chapters[index]!.sceneIds, chapterOf);
    });
    if (removeEmptyChapters) removeChaptersWithoutScenes(call, actId, createdChapterIds);
    return { success: true, createdChapterIds };
  },
});

/** Moves the scenes of each old chapter in one step, because every move renumbers both chapters. */
function moveScenes(
  call: EditingCall,
  toChapterId: string,
  order: string[],
  chapterOf: Map<string, string>,
): void {
  const moved = new Set<string>();
  // With the order b, c, a, where b and a come from one chapter and c from another, the first step
  // moves b and a and gives the order b, a. The second moves c and gives b, c, a. `moved` grows
  // with each step, so `toOrder` never names a scene that has not arrived yet.
  for (const fromChapterId of new Set(order.map((id) => chapterOf.get(id)!))) {
    const moving = order.filter((id) => chapterOf.get(id) === fromChapterId);
    for (const id of moving) moved.add(id);
    const move = {
      sceneId: moving[0]!,
      fromChapterId,
      toChapterId,
      fromOrder: listActiveScenes(call, fromChapterId).filter((id) => !moved.has(id)),
      toOrder: order.filter((id) => moved.has(id)),
    };
    call.scenes.move(move, call.options);
  }
}

function removeChaptersWithoutScenes(call: EditingCall, actId: string, createdChapterIds: string[]): void {
  // Looks only at the act that got the new chapters. The whole list is made before the first
  // removal, and chapters that were empty before the call are in it too.
  const emptyIds = listActiveChapters(call, actId).filter(
    (id) => !createdChapterIds.includes(id) && listActiveScenes(call, id).length === 0,
  );
  for (const id of emptyIds) call.chapters.remove(id, call.options);
}
