import { type RefObject, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../kit/bridge';
import { useOpenNovelId } from '../kit/open-novel-id';
import { newId, useChange, useCreation, useDeletion } from '../kit/records/pending-changes';
import type { Drop } from '../kit/sorting/SortableList';
import { useLatestNovel } from './NovelEditorProvider';
import type { StructureAct, StructureChapter, StructureScene } from './novel-structure';
import { arranged, type Kind, type Orders, withNewPart, withoutPart } from './structure-changes';
import { chapterMove, type Move, type Parent, readDrop, sceneMove } from './structure-drops';

/** The notices about each action, by the keys of their texts. */
const notices = {
  added: { type: 'success', failure: 'addFailed' },
  deleted: { type: 'success', failure: 'deleteFailed' },
  ordered: { type: 'info', failure: 'orderFailed' },
} as const;

/**
 * Adds, deletes and moves acts, chapters and scenes, and shows messages about the result. `actsRef` contains the acts
 * as they are shown, in the order before a drop.
 */
export function useStructureActions(actsRef: RefObject<readonly StructureAct[]>) {
  const notify = useNotify();
  const novelId = useOpenNovelId()!;
  const outline = ['acts', novelId] as const;
  const changeOutline = useChange<StructureAct[]>(...outline);
  const createPart = useCreation<StructureAct[]>(...outline);
  const deleteFromOutline = useDeletion<StructureAct[]>(...outline);
  const { texts } = useLatestNovel();

  return useMemo(() => {
    const tellFailure = (action: keyof typeof notices, kind: Kind, error: unknown) => {
      console.error(`The program has refused a change: ${action} ${kind}`, error);
      notify(`novels.notices.${notices[action].failure}.${kind}`, { type: 'error' });
    };
    const tellDone = (action: keyof typeof notices, kind: Kind) =>
      notify(`novels.notices.${action}.${kind}`, { type: notices[action].type });
    const report = (action: keyof typeof notices, kind: Kind, change: Promise<unknown>) =>
      change.then(
        () => tellDone(action, kind),
        (error) => tellFailure(action, kind, error),
      );

    /** Adds a part and returns its id. The part is on the page by then. */
    const add = (kind: Kind, parentId: string, create: (id: string) => Promise<unknown>): string => {
      const id = newId();
      createPart({
        show: withNewPart(kind, id, parentId),
        request: () => create(id),
        draw: () => kind === 'scene' && texts.begin(id),
        onStored: () => tellDone('added', kind),
        onFailure: (message) => tellFailure('added', kind, message),
      });
      return id;
    };
    const addAct = () => add('act', novelId, (id) => bridge.acts.create({ id, novelId }));
    /** Adds a chapter. Without visible acts, a novel may have lost its hidden one, and then gets a new one. */
    const addChapter = (actId = actsRef.current[0]?.id ?? addAct()) =>
      add('chapter', actId, (id) => bridge.chapters.create({ id, actId }));

    const remove = (kind: Kind, id: string, request: () => Promise<unknown>) =>
      report('deleted', kind, deleteFromOutline(withoutPart(kind, id), request));

    const arrange = (kind: Kind, orders: Orders, request: () => Promise<unknown>) =>
      report('ordered', kind, changeOutline(arranged(kind, orders), request));
    const orderChapters = (actId: string, chapterOrder: string[]) =>
      arrange('chapter', { [actId]: chapterOrder }, () => bridge.chapters.reorder({ actId, chapterOrder }));
    const orderScenes = (chapterId: string, sceneOrder: string[]) =>
      arrange('scene', { [chapterId]: sceneOrder }, () => bridge.scenes.reorder({ chapterId, sceneOrder }));
    /** Stores a drop, which may have moved a part to another parent. */
    const storeDrop = (
      kind: 'chapter' | 'scene',
      drop: Drop,
      parents: Parent[],
      order: (parentId: string, itemIds: string[]) => void,
      request: (move: Move) => Promise<unknown>,
    ) => {
      const move = readDrop(drop, parents, kind === 'chapter' ? 'data-act-id' : 'data-chapter-id');
      if (!move) return;
      const { fromId, toId, fromOrder, toOrder } = move;
      if (fromId === toId) order(toId, toOrder);
      else arrange(kind, { [fromId]: fromOrder, [toId]: toOrder }, () => request(move));
    };

    return {
      /** Adds a scene. A novel that shows only scenes may have lost its hidden chapter, and then gets a new one. */
      handleAddScene: (chapterId = addChapter()) =>
        add('scene', chapterId, (id) => bridge.scenes.create({ id, chapterId })),
      handleAddChapter: addChapter,
      handleAddAct: addAct,

      handleDeleteScene: (id: string) => remove('scene', id, () => bridge.scenes.delete(id)),
      handleDeleteChapter: (id: string) => remove('chapter', id, () => bridge.chapters.delete(id)),
      handleDeleteAct: (id: string) => remove('act', id, () => bridge.acts.delete(id)),

      handleActDrop(acts: readonly Pick<StructureAct, 'id'>[]) {
        const actOrder = idsOf(acts);
        arrange('act', { novel: actOrder }, () => bridge.acts.reorder({ novelId, actOrder }));
      },
      /** Saves the order of all chapters, for novels without visible acts. */
      handleChapterOrder: (chapters: readonly Pick<StructureChapter, 'id'>[], actId: string) =>
        orderChapters(actId, idsOf(chapters)),
      handleSceneOrder: (scenes: readonly Pick<StructureScene, 'id'>[], chapterId: string) =>
        orderScenes(chapterId, idsOf(scenes)),
      handleChapterDrop(drop: Drop) {
        const acts = actsRef.current.map(({ id, chapters }) => ({ id, itemIds: idsOf(chapters) }));
        storeDrop('chapter', drop, acts, orderChapters, (move) => bridge.chapters.move(chapterMove(move)));
      },
      handleSceneDrop(drop: Drop) {
        const chapters = actsRef.current
          .flatMap((act) => act.chapters)
          .map(({ id, scenes }) => ({ id, itemIds: idsOf(scenes) }));
        storeDrop('scene', drop, chapters, orderScenes, (move) => bridge.scenes.move(sceneMove(move)));
      },
    };
  }, [actsRef, novelId, changeOutline, createPart, deleteFromOutline, texts, notify]);
}

const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);
