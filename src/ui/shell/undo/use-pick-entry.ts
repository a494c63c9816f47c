import { useQueryClient } from '@tanstack/react-query';
import { useMatch, useNavigate } from 'react-router';
import type { UndoActionType, UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { bridge } from '../../kit/bridge';
import { type SidebarRequest, useNovelSidebar } from '../../kit/frame/NovelSidebarProvider';
import { focusField, returnToWriting } from '../../kit/keys/focus-new-field';
import { holdKeys } from '../../kit/keys/key-queue';
import { isWriting } from '../../kit/keys/last-place';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useLateNavigate } from '../../kit/saving/UnsavedChangesGuard';
import { isInFocus, isInSight } from '../../kit/undo/focus-scope';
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

/** The time after which a step no longer waits for the card that shows it, in milliseconds. */
const longestWait = 3000;

/** The first text in the card of a note or lore entry. */
const textOf = (id: string) =>
  `:is([role=dialog]:has(#note-name-${id}), [data-lore-entry="${id}"]) .ProseMirror`;

/** Undoes or redoes a chosen entry of the history, and opens the page that shows the change. */
export function usePickEntry() {
  const { undoPicked, redoById, menu } = useUndoRedo();
  const navigate = useNavigate();
  const navigateLate = useLateNavigate();
  const seenHere = useMatch('/novels/:novelId/storyboard') ? seenOnStoryboard : seenEverywhere;
  const openNovelId = useOpenNovelId();
  const client = useQueryClient();
  const { setActiveNoteId, setActiveLoreEntryId } = useNovelSidebar();

  /** Resolves when the card of a note or lore entry shows all its texts. */
  const openCard = async ({ entityType, entityId: id, novelId }: UndoHistoryEntry) => {
    const isNote = entityType === 'note';
    const state: SidebarRequest = isNote ? { activeNoteId: id } : { activeLoreEntryId: id };
    if (novelId && novelId !== openNovelId) await navigateLate(prepareNovel({ novelId }), { state });
    else (isNote ? setActiveNoteId : setActiveLoreEntryId)(id);
    const isComplete = () =>
      document.querySelector(textOf(id)) && !client.isFetching({ queryKey: ['loreFields'] });
    const end = performance.now() + longestWait;
    while (!isComplete() && performance.now() < end) await new Promise(requestAnimationFrame);
  };
  return async (entry: UndoHistoryEntry, direction: UndoDirection) => {
    menu.close();
    const { entityType, entityId: id, actionType } = entry;
    const novelId = entry.novelId ?? openNovelId;
    const [step, returning, removing] =
      direction === 'undo' ? [undoPicked, '.delete', '.create'] : [redoById, '.create', '.delete'];
    // The page stays open, because the step leaves nothing to show or the change is in sight here.
    const isSeen = seenHere.includes(actionType) || isInFocus(entry, null);
    if (actionType.endsWith(removing) || isSeen) return step(entry.id);
    // Undoing an earlier change brings back what was deleted since.
    const isReturning = menu.lists
      .read()
      [direction].some((other) => other.entityId === id && other.actionType.endsWith(returning));
    if (entityType === 'note' || entityType === 'lore_entry') {
      // The name in the card does not get the focus, and the next words wait for the text that the step may change.
      const keys = holdKeys('field');
      if (isReturning) await step(entry.id);
      await openCard(entry).catch(console.error);
      if (!isReturning) await step(entry.id);
      // The writer may have been in no text. The next words must not press the button of the menu.
      if (!isWriting()) await focusField(textOf(id), keys);
      return keys.end();
    }
    if (entityType === 'prompt') navigate('/prompts', { state: { focusPromptId: id } });
    if (entityType !== 'scene' || !novelId) return step(entry.id);
    const path = `/novels/${novelId}/manuscript/all/${id}`;
    if (!isReturning && editorOf(id)) {
      // The page scrolls to the scene. The caret goes there only if the step changes its text.
      const scroll = async () => isInSight(entry) || navigate(path, { state: { isChosen: false } });
      return step(entry.id, scroll());
    }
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
