/*
 * Lets the model create, change, delete, move and reorder scenes. The ids are checked first and
 * the write comes last, with `call.options` to tie it to the undo step of the answer. Creating,
 * updating and deleting end in `answer`, which records the stored scene as known. Moving and
 * reordering return the result of the write directly.
 */
import { z } from 'zod';
import { stripAiHiddenSections } from '#shared/kept-from-ai';
import type { Scene } from '#shared/records/structure';
import { rewriteKnownSummary } from '../known-texts';
import { readChangedText } from '../texts';
import { type EditingCall, editingTool, hasChange, requireConfirmation } from '../tool';
import {
  ensureFirstChapter,
  findActiveChapter,
  findActiveScene,
  insertAt,
  listActiveScenes,
  requireWholeOrder,
} from './novel';
import { readSceneDetails, resolveSceneContentInput, sceneFields } from './scene-fields';

function answer({ knownTexts }: EditingCall, scene: Scene) {
  // Remembers the content as stored, although the model receives it without the hidden sections.
  knownTexts.remember(scene.id, scene.content);
  knownTexts.rememberSummary(scene.id, scene.summary);
  return { scene: { ...scene, content: stripAiHiddenSections(scene.content) } };
}

export const createScene = editingTool({
  name: 'create_scene',
  description: 'Create a scene in the active novel.',
  input: z.object({ chapterId: z.string().optional(), ...sceneFields }),
  run({ chapterId, ...fields }, call) {
    const parentId =
      chapterId === undefined ? ensureFirstChapter(call) : findActiveChapter(call, chapterId).id;
    const content = resolveSceneContentInput(fields);
    const values = { chapterId: parentId, ...readSceneDetails(call, fields), content };
    const scene = call.scenes.create(values, call.options);
    return answer(call, scene);
  },
});

export const updateScene = editingTool({
  name: 'update_scene',
  description: 'Update scene metadata, summary, and/or manuscript text.',
  input: z
    .object({ id: z.string(), ...sceneFields })
    .refine(hasChange, 'At least one update field is required.'),
  run({ id, ...fields }, call) {
    // The stored scene is the baseline for the steps below: it shows which fields would be emptied
    // and which words have changed.
    const stored = findActiveScene(call, id);
    const { contentJson: document, contentText: text, ...otherFields } = fields;
    // The other fields go along so that a mixed call can be refused. A new subtitle with a blank
    // `contentText` throws if the scene has text, while a blank `contentText` alone empties it.
    const content = readChangedText(call, stored, { ...otherFields, document, text }, 'scene');
    const summary = rewriteKnownSummary(call, stored, fields.summary);
    // `summary` must come after the spread, or the model's raw summary would replace the rewritten
    // one.
    const details = { ...readSceneDetails(call, fields), summary };
    const scene = call.scenes.update(id, { ...details, content }, call.options);
    return answer(call, scene);
  },
});

export const deleteScene = editingTool({
  name: 'delete_scene',
  description: 'Delete a scene. Requires confirm=true.',
  input: z.object({ id: z.string(), confirm: z.boolean().default(false) }),
  run({ id, confirm }, call) {
    // This throws, so nothing below runs without `confirm`.
    if (!confirm) requireConfirmation('delete scene');
    // Called only for its check; the scene in the answer comes from `remove`.
    findActiveScene(call, id);
    const scene = call.scenes.remove(id, call.options);
    return answer(call, scene);
  },
});

export const moveScene = editingTool({
  name: 'move_scene',
  description: 'Move a scene to another chapter and/or position.',
  input: z.object({
    sceneId: z.string(),
    toChapterId: z.string(),
    toIndex: z.int().min(0).nullish(),
  }),
  run({ sceneId, toChapterId, toIndex }, call) {
    return moveSceneToChapterPosition(call, sceneId, toChapterId, toIndex);
  },
});

function moveSceneToChapterPosition(
  call: EditingCall,
  sceneId: string,
  toChapterId: string,
  index?: number | null,
) {
  const { chapterId: fromChapterId } = findActiveScene(call, sceneId);
  findActiveChapter(call, toChapterId);
  // The moved scene is taken out before the index is applied, so the index counts the other scenes
  // only. To move a within a, b, c, the index refers to b, c, and 1 means between them.
  const othersOf = (chapterId: string) => listActiveScenes(call, chapterId).filter((id) => id !== sceneId);
  const toOrder = insertAt(othersOf(toChapterId), sceneId, index);
  // `fromOrder` lacks the moved scene even when both chapters are the same; only `toOrder`
  // contains it.
  const move = { sceneId, fromChapterId, toChapterId, fromOrder: othersOf(fromChapterId), toOrder };
  return call.scenes.move(move, call.options);
}

export const reorderScenes = editingTool({
  name: 'reorder_scenes',
  description: 'Reorder scenes in a chapter.',
  input: z.object({ chapterId: z.string(), sceneOrder: z.array(z.string()).min(1) }),
  run({ chapterId, sceneOrder }, call) {
    findActiveChapter(call, chapterId);
    const errorMessage = 'sceneOrder must include all active scenes exactly once.';
    // The ids are read at this moment, so the order is compared with the chapter as it is now, not
    // as the model last saw it.
    requireWholeOrder(sceneOrder, listActiveScenes(call, chapterId), errorMessage);
    return call.scenes.reorder(chapterId, sceneOrder, call.options);
  },
});
