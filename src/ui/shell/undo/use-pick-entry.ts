import { useMatch, useNavigate } from 'react-router';
import type { UndoActionType, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { bridge } from '../../kit/bridge';
import { type SidebarRequest, useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { focusFieldWhenReady, returnToWriting } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
import { isInFocus } from '../../kit/undo/focus-scope';
import { useUndoRedo } from '../../kit/undo/UndoRedoProvider';
import { editorOf } from '../../manuscript/text-line';
import { textsOf } from '../../novel/scene-texts';
import { prepareNovel } from '../../novels/open-path';

/** The changes that the manuscript and the storyboard show where the writer is. */
const seenEverywhere: UndoActionType[] = ['scene.move', 'scene.reorder'];
const seenOnStoryboard: UndoActionType[] = [
  ...seenEverywhere,
  'scene.summary',
  'scene.label.assign',
  'scene.label.remove',
  'scene.lore.assign',
  'scene.lore.remove',
];

/** The field of a card where the writer goes on after a step. The open tab takes letters that must not change the name. */
function fieldAfter({ actionType, entityId: id, before, after }: UndoHistoryEntry): string {
  const card = `:is([role=dialog]:has(#note-name-${id}), [data-lore-entry="${id}"])`;
  const isUpdate = actionType === 'lore.entry.update';
  const isOfText = isUpdate ? before?.description !== after?.description : actionType === 'note.content';
  if (isOfText) return `${card} .ProseMirror`;
  return `${card} ${isUpdate && before?.name === after?.name ? '[role=tab][aria-selected=true]' : 'input'}`;
}

/** Undoes or redoes a chosen entry of the history, and opens the page that shows the change. */
export function usePickEntry() {
  const { undoById, redoById, menu } = useUndoRedo();
  const navigate = useNavigate();
  const navigateLate = useLateNavigate();
  const seenHere = useMatch('/novels/:novelId/storyboard') ? seenOnStoryboard : seenEverywhere;
  const openNovelId = useOpenNovelId();
  const { setActiveNoteId, setActiveLoreEntryId } = useNovelSidebar();

  const show = async ({ entityType, entityId: id, novelId }: UndoHistoryEntry) => {
    if (entityType === 'prompt') navigate('/prompts', { state: { focusPromptId: id } });
    if (entityType !== 'note' && entityType !== 'lore_entry') return;
    const isNote = entityType === 'note';
    if (!novelId || novelId === openNovelId) return (isNote ? setActiveNoteId : setActiveLoreEntryId)(id);
    const state: SidebarRequest = isNote ? { activeNoteId: id } : { activeLoreEntryId: id };
    await navigateLate(prepareNovel({ novelId }), { state });
  };
  return async (entry: UndoHistoryEntry, direction: UndoDirection) => {
    menu.close();
    const { entityType, entityId: id, actionType } = entry;
    const novelId = entry.novelId ?? openNovelId;
    const [step, returning, removing] =
      direction === 'undo' ? [undoById, '.delete', '.create'] : [redoById, '.create', '.delete'];
    // The page stays open, because the step leaves nothing to show or the change is in sight here.
    const isInSight = seenHere.includes(actionType) || isInFocus(entry, null);
    if (actionType.endsWith(removing) || isInSight) return step(entry.id);
    // Undoing an earlier change brings back what was deleted since.
    const isReturning = menu.lists
      .read()
      [direction].some((other) => other.entityId === id && other.actionType.endsWith(returning));
    if (entityType !== 'scene' || !novelId) {
      if (!['note', 'lore_entry'].includes(entityType)) return step(entry.id, show(entry));
      const entered = focusFieldWhenReady(fieldAfter(entry));
      // The card opens after the step if that brings its record back or belongs to another novel.
      if (isReturning || novelId !== openNovelId) return step(entry.id).then(() => show(entry));
      show(entry);
      return step(entry.id, entered);
    }
    const path = `/novels/${novelId}/manuscript/all/${id}`;
    // An editor that is there puts the caret at the change itself.
    if (!isReturning && editorOf(id)) return step(entry.id, Promise.resolve(navigate(path)));
    returnToWriting();
    const isOfText = actionType === 'scene.content.revision';
    const readText = async () => (isOfText ? (await bridge.scenes.getTexts([id])).data[0] : undefined);
    const textRead = readText();
    const done = step(entry.id, textRead);
    const textBefore = (await textRead)?.content;
    const whenReady = async () => {
      await done;
      // The page would open with the text and the outline that it has read before.
      const restored = await readText();
      if (restored) textsOf(novelId).restored(restored);
      if (novelId !== openNovelId) await prepareNovel({ novelId });
      return path;
    };
    await navigateLate(whenReady(), { state: { textBefore } });
  };
}
