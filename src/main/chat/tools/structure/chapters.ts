/*
 * Gives the chat model tools to create, change, delete, move and reorder chapters. Ids are looked
 * up in the active novel before anything is written through `call.chapters`. Both the update and
 * the move tool change the act of a chapter through `moveToAct`, which works out the new order of
 * the chapters on both sides. Reordering stays inside one act and needs the complete list.
 */
import { z } from 'zod';
import { type EditingCall, editingTool, hasChange, requireConfirmation } from '../tool';
import {
  ensureFirstAct,
  findActiveAct,
  findActiveChapter,
  insertAt,
  listActiveChapters,
  requireStructureMode,
  requireWholeOrder,
} from './novel';

const requireChapters = (call: EditingCall) =>
  requireStructureMode(
    call,
    ['acts_chapters_scenes', 'chapters_scenes'],
    'Chapter operations are not available in scenes-only mode.',
  );

export const createChapter = editingTool({
  name: 'create_chapter',
  description: 'Create a chapter in the active novel (or in a specific act).',
  input: z.object({
    actId: z.string().optional(),
    title: z.string().nullish(),
    numerate: z.boolean().default(true),
  }),
  run({ actId, title, numerate }, call) {
    requireChapters(call);
    // Without an act id the first act is used. A given id is looked up and not replaced by the
    // first act if it is wrong.
    const parentId = actId === undefined ? ensureFirstAct(call) : findActiveAct(call, actId).id;
    const values = { actId: parentId, title: title ?? undefined, numerate };
    return { chapter: call.chapters.create(values, call.options) };
  },
});

export const updateChapter = editingTool({
  name: 'update_chapter',
  description: 'Update a chapter in the active novel.',
  input: z
    .object({
      id: z.string(),
      actId: z.string().optional(),
      title: z.string().optional(),
      numerate: z.boolean().optional(),
    })
    .refine(hasChange, 'At least one update field is required.'),
  // `actId` is kept out of `change`, because a new act also means a new order in both acts, which
  // a plain update of the fields would not give.
  run({ id, actId, ...change }, call) {
    requireChapters(call);
    const { actId: presentActId } = findActiveChapter(call, id);
    // Naming the act that the chapter is already in moves nothing, so the chapter keeps its place.
    if (actId !== undefined && actId !== presentActId) moveToAct(call, id, findActiveAct(call, actId).id);
    // With only an act id given, `change` is empty, and the update then serves to return the
    // chapter.
    return { chapter: call.chapters.update(id, change, call.options) };
  },
});

/**
 * Leaves the chapter out of both lists first and then inserts it into the target, so it also works
 * within one act and never lists the chapter twice. The index therefore counts the other chapters
 * only: moving x in the act x, y, z inserts it into y, z, where index 2 is the place after z.
 */
function moveToAct(call: EditingCall, chapterId: string, toActId: string, index?: number | null) {
  const { actId: fromActId } = findActiveChapter(call, chapterId);
  const othersOf = (actId: string) => listActiveChapters(call, actId).filter((id) => id !== chapterId);
  const toOrder = insertAt(othersOf(toActId), chapterId, index);
  const move = { chapterId, fromActId, toActId, fromOrder: othersOf(fromActId), toOrder };
  return call.chapters.move(move, call.options);
}

export const deleteChapter = editingTool({
  name: 'delete_chapter',
  description: 'Delete a chapter from the active novel. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().default(false) }),
  run({ id, confirm }, call) {
    // Asked before the lookup, so an unconfirmed call stops here even for an unknown id.
    if (!confirm) requireConfirmation('delete chapter');
    findActiveChapter(call, id);
    return { chapter: call.chapters.remove(id, call.options) };
  },
});

export const moveChapter = editingTool({
  name: 'move_chapter',
  description: 'Move a chapter to another act and/or position.',
  input: z.object({
    chapterId: z.string(),
    toActId: z.string(),
    toIndex: z.int().min(0).nullish(),
  }),
  run({ chapterId, toActId, toIndex }, call) {
    const errorMessage = 'Moving chapters between acts requires acts + chapters + scenes mode.';
    requireStructureMode(call, ['acts_chapters_scenes'], errorMessage);
    // `moveToAct` looks the chapter up again, but only after its arguments are worked out. With
    // this line an unknown chapter is reported before an unknown act.
    findActiveChapter(call, chapterId);
    return moveToAct(call, chapterId, findActiveAct(call, toActId).id, toIndex);
  },
});

export const reorderChapters = editingTool({
  name: 'reorder_chapters',
  description: 'Reorder chapters inside an act.',
  input: z.object({ actId: z.string(), chapterOrder: z.array(z.string()).min(1) }),
  run({ actId, chapterOrder }, call) {
    findActiveAct(call, actId);
    const errorMessage = 'chapterOrder must include all active chapters exactly once.';
    // Compared with the chapters of this act alone, so an id from another act is refused just like
    // a missing or repeated one.
    requireWholeOrder(chapterOrder, listActiveChapters(call, actId), errorMessage);
    return call.chapters.reorder(actId, chapterOrder, call.options);
  },
});
