import { type RefObject, useCallback, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../kit/bridge';
import { useOpenNovelId } from '../kit/open-novel-id';
import { newId, useChange, useCreation, useDeletion } from '../kit/records/pending-changes';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import { useLatestNovel } from './NovelEditorProvider';
import type { StructureAct, StructureChapter, StructureScene } from './novel-structure';
import { arranged, type Kind, type Orders, withNewPart, withoutPart } from './structure-changes';
import { chapterMove, createRepeatGuard, type DropEvent, readDrop, sceneMove } from './structure-drops';

const notices = {
  added: ['success', 'addFailed'],
  deleted: ['success', 'deleteFailed'],
  ordered: ['info', 'orderFailed'],
} as const;

/**
 * Adds, deletes and moves acts, chapters and scenes, and shows messages about the result. `actsRef` contains the acts
 * as they are shown, in the order before a drop.
 */
export function useStructureActions(actsRef: RefObject<readonly StructureAct[]>) {
  const notify = useNotify();
  const refreshHistory = useHistoryRefresh();
  const outline = ['acts', useOpenNovelId()] as const;
  const changeOutline = useChange<StructureAct[]>(...outline);
  const createPart = useCreation<StructureAct[]>(...outline);
  const deleteFromOutline = useDeletion<StructureAct[]>(...outline);
  const { texts } = useLatestNovel();

  return useMemo(() => {
    const chapters = () => actsRef.current.flatMap((act) => act.chapters);

    const tellFailure = (deed: keyof typeof notices, kind: Kind, error: unknown) => {
      console.error(`The program has refused a change: ${deed} ${kind}`, error);
      notify(`novels.notices.${notices[deed][1]}.${kind}`, { type: 'error' });
    };
    const tellDone = (deed: keyof typeof notices, kind: Kind) => {
      notify(`novels.notices.${deed}.${kind}`, { type: notices[deed][0] });
      refreshHistory();
    };
    const report = (deed: keyof typeof notices, kind: Kind, change: Promise<unknown>) =>
      change.then(
        () => tellDone(deed, kind),
        (error) => tellFailure(deed, kind, error),
      );

    /** Adds a part and returns its id. The part is on the page by then. */
    const add = (kind: Kind, parentId: string, create: (id: string) => Promise<unknown>): string => {
      const id = newId();
      const creating = createPart({
        show: withNewPart(kind, id, parentId),
        request: () => create(id),
        draw: () => kind === 'scene' && texts.begin(id),
        onFailure: (message) => tellFailure('added', kind, message),
      });
      creating.then(
        () => tellDone('added', kind),
        () => undefined,
      );
      return id;
    };
    const addChapter = (actId: string) =>
      add('chapter', actId, (id) => bridge.chapters.create({ id, actId }));

    const remove = (kind: Kind, id: string, request: () => Promise<unknown>) =>
      report('deleted', kind, deleteFromOutline(withoutPart(kind, id), request));

    const arrange = (kind: Kind, orders: Orders, request: () => Promise<unknown>) =>
      report('ordered', kind, changeOutline(arranged(kind, orders), request));
    const orderChapters = (actId: string, chapterOrder: string[]) =>
      arrange('chapter', { [actId]: chapterOrder }, () => bridge.chapters.reorder({ actId, chapterOrder }));
    const orderScenes = (chapterId: string, sceneOrder: string[]) =>
      arrange('scene', { [chapterId]: sceneOrder }, () => bridge.scenes.reorder({ chapterId, sceneOrder }));

    const isRepeatedChapterDrop = createRepeatGuard();
    const isRepeatedSceneDrop = createRepeatGuard();
    return {
      /** Adds a scene. A novel that shows only scenes may have lost its hidden chapter, and then gets a new one. */
      handleAddScene: (chapterId = addChapter(actsRef.current[0]!.id)) =>
        add('scene', chapterId, (id) => bridge.scenes.create({ id, chapterId })),
      handleAddChapter: addChapter,
      handleAddAct: (novelId: string) => add('act', novelId, (id) => bridge.acts.create({ id, novelId })),

      handleDeleteScene: (id: string) => remove('scene', id, () => bridge.scenes.delete(id)),
      handleDeleteChapter: (id: string) => remove('chapter', id, () => bridge.chapters.delete(id)),
      handleDeleteAct: (id: string) => remove('act', id, () => bridge.acts.delete(id)),

      handleActDrop(acts: readonly Pick<StructureAct, 'id'>[], novelId: string) {
        const actOrder = idsOf(acts);
        arrange('act', { novel: actOrder }, () => bridge.acts.reorder({ novelId, actOrder }));
      },
      /** Saves the order of all chapters, for novels without visible acts. */
      handleChapterOrder: (chapters: readonly Pick<StructureChapter, 'id'>[], actId: string) =>
        orderChapters(actId, idsOf(chapters)),
      handleSceneOrder: (scenes: readonly Pick<StructureScene, 'id'>[], chapterId: string) =>
        orderScenes(chapterId, idsOf(scenes)),
      handleChapterDrop(event: DropEvent) {
        const lists = actsRef.current.map((act) => ({ id: act.id, itemIds: idsOf(act.chapters) }));
        const drop = readDrop(event, lists, 'data-act-id');
        if (!drop || isRepeatedChapterDrop(event, drop)) return;
        const { fromId, toId, fromOrder, toOrder } = drop;
        if (fromId === toId) orderChapters(toId, toOrder);
        else
          arrange('chapter', { [fromId]: fromOrder, [toId]: toOrder }, () =>
            bridge.chapters.move(chapterMove(drop)),
          );
      },
      handleSceneDrop(event: DropEvent) {
        const lists = chapters().map((chapter) => ({ id: chapter.id, itemIds: idsOf(chapter.scenes) }));
        const drop = readDrop(event, lists, 'data-chapter-id');
        if (!drop || isRepeatedSceneDrop(event, drop)) return;
        const { fromId, toId, fromOrder, toOrder } = drop;
        if (fromId === toId) orderScenes(toId, toOrder);
        else
          arrange('scene', { [fromId]: fromOrder, [toId]: toOrder }, () =>
            bridge.scenes.move(sceneMove(drop)),
          );
      },
    };
  }, [actsRef, changeOutline, createPart, deleteFromOutline, texts, notify, refreshHistory]);
}

const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);

/** Returns a function that updates the undo menus. A failure is ignored, since the change itself has succeeded. */
export function useHistoryRefresh(): () => void {
  const undoActions = useOptionalUndoActions();
  return useCallback(() => void undoActions?.refreshHistory().catch(() => undefined), [undoActions]);
}
