import { type RefObject, useCallback, useMemo, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { bridge } from '../kit/bridge';
import { useSavingRegister } from '../kit/SavingStatusProvider';
import { useOptionalUndoActions } from '../kit/undo/UndoRedoProvider';
import { deletingScenes } from './deleted-scenes';
import type { StructureAct, StructureChapter, StructureScene } from './novel-structure';
import { chapterMove, createRepeatGuard, type DropEvent, readDrop, sceneMove } from './structure-drops';

interface Surroundings {
  /** Reads the structure again. */
  refetch: () => Promise<unknown>;
  /** The acts as they are shown, in the order from before a drop. */
  actsRef: RefObject<readonly StructureAct[]>;
}

/** Adds, deletes and moves acts, chapters and scenes, and tells the writer how it went. */
export function useStructureActions({ refetch, actsRef }: Surroundings) {
  const notify = useNotify();
  const refreshHistory = useHistoryRefresh();
  const { ensureSaved } = useSavingRegister();
  const [creating, setCreating] = useState(0);
  const [deleting, setDeleting] = useState(0);
  const latestRefetch = useRef(refetch);
  latestRefetch.current = refetch;

  const actions = useMemo(() => {
    const reload = () => latestRefetch.current();
    const chapters = () => actsRef.current.flatMap((act) => act.chapters);

    const add = async <Row>(kind: Kind, create: () => Promise<{ data: Row }>): Promise<Row | null> => {
      setCreating((count) => count + 1);
      try {
        const { data } = await create();
        await reload();
        notify(`novels.notices.added.${kind}`, { type: 'success' });
        refreshHistory();
        return data;
      } catch (error) {
        console.error(`Failed to add ${kind}`, error);
        notify(`novels.notices.addFailed.${kind}`, { type: 'error' });
        return null;
      } finally {
        setCreating((count) => count - 1);
      }
    };

    const remove = async (kind: Kind, sceneIds: string[], request: () => Promise<unknown>) => {
      setDeleting((count) => count + 1);
      try {
        // An undo brings back what is stored: the last words belong to it.
        await ensureSaved().catch(() => undefined);
        await deletingScenes(sceneIds, request);
        notify(`novels.notices.deleted.${kind}`, { type: 'success' });
        await reload();
        refreshHistory();
      } catch (error) {
        console.error(`Failed to delete ${kind}`, error);
        notify(`novels.notices.deleteFailed.${kind}`, { type: 'error' });
      } finally {
        setDeleting((count) => count - 1);
      }
    };

    /** Afterwards the lists show the stored order again, whatever came of it. */
    const arrange = async (kind: Kind, request: () => Promise<unknown>) => {
      try {
        await request();
        notify(`novels.notices.ordered.${kind}`, { type: 'info' });
        refreshHistory();
      } catch (error) {
        console.error(`Failed to reorder ${kind}s`, error);
        notify(`novels.notices.orderFailed.${kind}`, { type: 'error' });
      }
      await reload();
    };

    const isRepeatedChapterDrop = createRepeatGuard();
    const isRepeatedSceneDrop = createRepeatGuard();
    return {
      /** A novel that shows only scenes may have lost the chapter that holds them: it gets another one. */
      handleAddScene: (chapterId?: string) =>
        add('scene', async () => {
          const holder = () => bridge.chapters.create({ actId: actsRef.current[0]!.id });
          return bridge.scenes.create({ chapterId: chapterId ?? (await holder()).data.id });
        }),
      handleAddChapter: (actId: string) => add('chapter', () => bridge.chapters.create({ actId })),
      handleAddAct: (novelId: string) => add('act', () => bridge.acts.create({ novelId })),

      handleDeleteScene: (id: string) => remove('scene', [id], () => bridge.scenes.delete(id)),
      handleDeleteChapter(id: string) {
        const scenes = chapters().find((chapter) => chapter.id === id)?.scenes ?? [];
        return remove('chapter', idsOf(scenes), () => bridge.chapters.delete(id));
      },
      handleDeleteAct(id: string) {
        const own = actsRef.current.find((act) => act.id === id)?.chapters ?? [];
        const scenes = own.flatMap((chapter) => chapter.scenes);
        return remove('act', idsOf(scenes), () => bridge.acts.delete(id));
      },

      handleActDrop: (acts: readonly Pick<StructureAct, 'id'>[], novelId: string) =>
        arrange('act', () => bridge.acts.reorder({ novelId, actOrder: idsOf(acts) })),
      /** Saves the order of all chapters of a novel that shows no acts, and of all scenes where there are only scenes. */
      handleChapterOrder: (chapters: readonly Pick<StructureChapter, 'id'>[], actId: string) =>
        arrange('chapter', () => bridge.chapters.reorder({ actId, chapterOrder: idsOf(chapters) })),
      handleSceneOrder: (scenes: readonly Pick<StructureScene, 'id'>[], chapterId: string) =>
        arrange('scene', () => bridge.scenes.reorder({ chapterId, sceneOrder: idsOf(scenes) })),
      async handleChapterDrop(event: DropEvent) {
        const lists = actsRef.current.map((act) => ({ id: act.id, itemIds: idsOf(act.chapters) }));
        const drop = readDrop(event, lists, 'data-act-id');
        if (!drop || isRepeatedChapterDrop(event, drop)) return;
        const { fromId, toId, toOrder } = drop;
        await arrange('chapter', () =>
          fromId === toId
            ? bridge.chapters.reorder({ actId: toId, chapterOrder: toOrder })
            : bridge.chapters.move(chapterMove(drop)),
        );
      },
      async handleSceneDrop(event: DropEvent) {
        const lists = chapters().map((chapter) => ({ id: chapter.id, itemIds: idsOf(chapter.scenes) }));
        const drop = readDrop(event, lists, 'data-chapter-id');
        if (!drop || isRepeatedSceneDrop(event, drop)) return;
        const { fromId, toId, toOrder } = drop;
        await arrange('scene', () =>
          fromId === toId
            ? bridge.scenes.reorder({ chapterId: toId, sceneOrder: toOrder })
            : bridge.scenes.move(sceneMove(drop)),
        );
      },
    };
  }, [actsRef, ensureSaved, notify, refreshHistory]);

  return { ...actions, isCreating: creating > 0, isDeleting: deleting > 0 };
}

type Kind = 'act' | 'chapter' | 'scene';
const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);

/** Shows the newest steps in the undo menus. What has just been done counts, whether they can be read or not. */
export function useHistoryRefresh(): () => void {
  const undoActions = useOptionalUndoActions();
  return useCallback(() => void undoActions?.refreshHistory().catch(() => undefined), [undoActions]);
}
