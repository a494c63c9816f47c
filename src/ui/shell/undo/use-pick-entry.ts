import { useMatch, useNavigate } from 'react-router';
import type { UndoActionType, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { bridge } from '../../kit/bridge';
import { type SidebarRequest, useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { focusFieldWhenReady, returnToWriting } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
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
    if (actionType.endsWith(removing) || seenHere.includes(actionType)) return step(entry.id);
    const isReturning = actionType.endsWith(returning);
    if (entityType !== 'scene' || !novelId) {
      const isLate = isReturning || novelId !== openNovelId;
      if (!isLate || !['note', 'lore_entry'].includes(entityType)) return step(entry.id, show(entry));
      // The next letters are for what returns, or for a card of another novel. It cannot be opened before.
      focusFieldWhenReady(`:is(#note-name-${id}, [data-lore-entry="${id}"] input)`);
      await step(entry.id);
      return show(entry);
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
