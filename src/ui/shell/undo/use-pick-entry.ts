import { matchPath, useLocation, useNavigate } from 'react-router';
import type { UndoActionType, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { type SidebarRequest, useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { focusFieldWhenReady, returnToWriting } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
import { useUndoRedo } from '../../kit/undo/UndoRedoProvider';
import { prepareNovel } from '../../novels/open-path';

/** The changes that the manuscript and the storyboard show where the writer is. */
const seenEverywhere: UndoActionType[] = ['scene.move', 'scene.reorder'];
const seenOnStoryboard: UndoActionType[] = [
  'scene.summary',
  'scene.label.assign',
  'scene.label.remove',
  'scene.lore.assign',
  'scene.lore.remove',
];

/**
 * Undoes or redoes a chosen entry of the history, and opens the page that shows the change. The writer stays where they are
 * if the step removes a scene, since its place in the manuscript is gone then.
 */
export function usePickEntry() {
  const { undoById, redoById, menu } = useUndoRedo();
  const show = useShowEntry();
  return (entry: UndoHistoryEntry, direction: UndoDirection) => {
    menu.close();
    const [step, returning] = direction === 'undo' ? [undoById, '.delete'] : [redoById, '.create'];
    const isOpened = ['note', 'lore_entry', 'scene'].includes(entry.entityType);
    if (!isOpened || !entry.actionType.endsWith(returning)) return step(entry.id, show(entry, direction));
    // The next letters are for what returns.
    const { entityType, entityId: id } = entry;
    if (entityType === 'scene') returnToWriting();
    else focusFieldWhenReady(`:is(#note-name-${id}, [data-lore-entry="${id}"] input)`);
    // A record that does not exist yet cannot be opened.
    show(entry, direction, step(entry.id));
  };
}

function useShowEntry() {
  const navigate = useNavigate();
  const navigateLate = useLateNavigate();
  const { pathname } = useLocation();
  const openNovelId = useOpenNovelId();
  const { setActiveNoteId, setActiveLoreEntryId } = useNovelSidebar();

  const openNovel = (novelId: string, state: SidebarRequest) =>
    navigateLate(prepareNovel({ novelId }), { state });
  const isSeenHere = ({ actionType }: UndoHistoryEntry) =>
    seenEverywhere.includes(actionType) ||
    (matchPath('/novels/:novelId/storyboard', pathname) !== null && seenOnStoryboard.includes(actionType));

  return async (entry: UndoHistoryEntry, direction: UndoDirection, returning?: Promise<void>) => {
    const { entityType, entityId, actionType } = entry;
    const removesScene = actionType === (direction === 'undo' ? 'scene.create' : 'scene.delete');
    const novelId = entry.novelId ?? openNovelId;
    const isElsewhere = novelId !== null && novelId !== openNovelId;
    if (entityType !== 'scene') await returning;
    if (entityType === 'note') {
      if (isElsewhere) await openNovel(novelId, { activeNoteId: entityId });
      else setActiveNoteId(entityId);
    } else if (entityType === 'lore_entry') {
      if (isElsewhere) await openNovel(novelId, { activeLoreEntryId: entityId });
      else setActiveLoreEntryId(entityId);
    } else if (entityType === 'scene' && novelId && !isSeenHere(entry) && !removesScene) {
      if (!matchPath('/novels/:novelId/manuscript/*', pathname)) returnToWriting();
      const path = `/novels/${novelId}/manuscript/all/${entityId}`;
      if (!returning && !isElsewhere) return navigate(path);
      const whenReady = async () => {
        await returning;
        // The page would open with an old outline, without a returning scene.
        if (isElsewhere) await prepareNovel({ novelId });
        return path;
      };
      await navigateLate(whenReady());
    } else if (entityType === 'prompt') {
      navigate('/prompts', { state: { focusPromptId: entityId } });
    }
  };
}
