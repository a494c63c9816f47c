import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { isWritingInSight } from '../kit/bars/keep-focus';
import { bridge } from '../kit/bridge';
import { readStored, writeStored } from '../kit/frame/stored-state';
import { edgeOfText, focusText, takeReturnMode } from '../kit/keys/focus-new-field';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { type NovelStructure, scenesOf } from '../novel/novel-structure';
import { enterScene } from './scene-caret';
import { getTrackedCaret, onTrackedCaretChange } from './tracked-caret';
import { findTopViewPosition, type ViewPosition } from './view-position';

/** The delay before the scroll position and the caret are saved, in milliseconds. */
const saveAfter = 400;

const offsetKey = (novelId: string) => `manuscript.view.offset:${novelId}`;
const caretKey = (novelId: string) => `manuscript.caret:${novelId}`;

export async function saveViewPosition(novelId: string, position: ViewPosition | null) {
  if (!position) return;
  const { offset = 0, letter, ...place } = position;
  writeStored('localStorage', offsetKey(novelId), [position.entryId, offset, letter]);
  await bridge.novelViewPositions.save({ novelId, ...place });
}

/** The line within a paragraph at which the writer stopped, if `entryId` is the saved position of the novel. */
export function savedLine(novelId: string, entryId: string): Pick<ViewPosition, 'letter' | 'offset'> {
  // JSON stores a missing letter as null.
  const [savedId, offset, letter] = readStored<[string?, number?, (number | null)?]>(
    'localStorage',
    offsetKey(novelId),
    [],
  );
  return savedId === entryId ? { offset, letter: letter ?? undefined } : {};
}

const keyOf = (position: ViewPosition) => Object.values(position).join(':');

/** A key of the novel's order. It changes when parts are added, deleted or moved. */
const orderOf = ({ acts }: NovelStructure) =>
  acts
    .map(({ id, chapters }) => {
      const parts = chapters.map(
        (chapter) => `${chapter.id}:${chapter.scenes.map((scene) => scene.id).join()}`,
      );
      return `${id}:${parts.join('|')}`;
    })
    .join(';');

interface RememberedPlace {
  structure: NovelStructure;
  /** Whether positions are saved. It is false while the writer steps through search matches. */
  savesPlace: boolean;
  /** Whether the page has finished scrolling to the position in its address. */
  hasArrived: boolean;
  /** Whether headings count as positions. Such a position opens the view of that act or chapter only. */
  withHeadings: boolean;
  /** The scene that the writer has chosen, alone or with its chapter. */
  chosenScene: string | undefined;
  /** The first scene on the page. */
  firstScene: string;
}

/** Restores the caret, and saves the scroll position and the caret while the writer works. */
export function useRememberedPlace(place: RememberedPlace) {
  const { structure, withHeadings, chosenScene, firstScene } = place;
  const savesPlace = place.savesPlace && place.hasArrived;
  const novelId = structure.id;
  const order = useMemo(() => orderOf(structure), [structure]);
  const { registerSaveHandler } = useSavingRegister();
  const saveNow = useRef<(() => void) | undefined>(undefined);
  // The writer may leave right after scrolling. The position is saved now, while the text is still on the page.
  useLayoutEffect(() => () => saveNow.current?.(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each arrival; the scenes may change while the writer works
  useEffect(() => {
    // A scene that the writer has chosen gets the caret even if they do not want places to be remembered.
    if (chosenScene ? place.hasArrived : savesPlace) return resumeCaret(structure, chosenScene, firstScene);
    // No caret is restored here, so the writer's keys must not wait for it.
    if (place.hasArrived) takeReturnMode();
  }, [place.hasArrived]);
  useKeptCaret(novelId, place.savesPlace);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a position is deleted with its act or chapter, so a new `order` saves again
  useEffect(() => {
    if (!savesPlace) return;
    let savedKey = '';
    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = async () => {
      clearTimeout(timer);
      timer = undefined;
      const position = findTopViewPosition({ withHeadings });
      if (!position || keyOf(position) === savedKey) return;
      savedKey = keyOf(position);
      await saveViewPosition(novelId, position).catch((error) =>
        console.warn('Failed to persist novel view position', error),
      );
    };
    // The timer runs on while the writer scrolls, so that not every event leads to a save.
    const onScroll = () => {
      timer ??= setTimeout(save, saveAfter);
    };
    // The position at which the page has opened is saved too.
    onScroll();
    saveNow.current = save;
    window.addEventListener('scroll', onScroll, { passive: true });
    const unregister = registerSaveHandler('view-position', save);
    return () => {
      clearTimeout(timer);
      saveNow.current = undefined;
      window.removeEventListener('scroll', onScroll);
      unregister();
    };
  }, [savesPlace, order, novelId, withHeadings, registerSaveHandler]);
}

function useKeptCaret(novelId: string, savesPlace: boolean) {
  const { registerSaveHandler } = useSavingRegister();
  useLayoutEffect(() => {
    if (!savesPlace) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const remember = async () => rememberCaret(novelId);
    // The caret is also saved while the writer types, in case of a power cut.
    const stop = onTrackedCaretChange(() => {
      timer ??= setTimeout(() => {
        timer = undefined;
        remember();
      }, saveAfter);
    });
    const unregister = registerSaveHandler('caret', remember);
    return () => {
      clearTimeout(timer);
      stop();
      unregister();
      remember();
    };
  }, [novelId, savesPlace, registerSaveHandler]);
}

const isElsewhere = () =>
  isWritingInSight() || Boolean(document.activeElement?.closest('[role=menu], [role=dialog]'));

function rememberCaret(novelId: string) {
  const caret = getTrackedCaret();
  if (!caret) return;
  const { parent, parentOffset } = caret.editor.state.doc.resolve(caret.from);
  const place: CaretPlace = [caret.sceneId, caret.from, parent.attrs.id, parent.content.size - parentOffset];
  writeStored('localStorage', caretKey(novelId), place);
}

/** A saved caret. The block id alone is not enough, since blocks have no lasting id until their scene is edited. */
type CaretPlace = [sceneId?: string, position?: number, blockId?: string, lettersAfter?: number];

/**
 * Finds a saved caret. Text may have been added since, so it counts from the end of the block if the block still
 * exists.
 */
function findCaret(doc: Node, [, position, blockId, lettersAfter = 0]: CaretPlace): number | undefined {
  let caret = position;
  doc.descendants((node, start) => {
    if (node.isTextblock && node.attrs.id === blockId)
      caret = start + 1 + Math.max(node.content.size - lettersAfter, 0);
  });
  return caret;
}

/**
 * Restores the caret where the writer stopped, or at the start of the scene that they have chosen, unless they are
 * already doing something else. A caret outside of the screen is restored only if they came to write. Returns a
 * function that stops waiting for the text.
 */
function resumeCaret(structure: NovelStructure, chosenSceneId: string | undefined, firstSceneId: string) {
  const saved = readStored<CaretPlace>('localStorage', caretKey(structure.id), []);
  // The scene with the caret may have been deleted since.
  const last: CaretPlace = scenesOf(structure).some(({ id }) => id === saved[0]) ? saved : [];
  const [lastSceneId = firstSceneId] = last;
  const sceneId = chosenSceneId || lastSceneId;
  let end = () => {};
  const resume = (editor: Editor) => {
    const returnMode = takeReturnMode();
    // The writer has already been in a text of this page, and may be at a button now.
    const isSettled = !chosenSceneId && getTrackedCaret();
    // The writer has chosen another scene, although the one in which they were may still be visible.
    const isLeaving = chosenSceneId && returnMode && getTrackedCaret()?.sceneId !== chosenSceneId;
    if (isSettled || (!isLeaving && isElsewhere())) return;
    const start = edgeOfText(editor.state, 'start').head;
    // The text may be shorter now than when the caret was saved.
    const textEnd = edgeOfText(editor.state, 'end').head;
    const place =
      sceneId === lastSceneId ? Math.min(findCaret(editor.state.doc, last) ?? start, textEnd) : start;
    if (isOnScreen(editor, place)) focusText(editor, place);
    // The page has opened at the start of the chosen scene.
    else if (chosenSceneId) focusText(editor);
    else if (returnMode) {
      focusText(editor, place);
      if (returnMode === 'keys') editor.commands.scrollIntoView();
    }
  };
  // The click that opened the page may still move the focus into a field, so this waits for the next frame.
  const frame = requestAnimationFrame(() => {
    end = enterScene(sceneId, resume);
  });
  return () => {
    cancelAnimationFrame(frame);
    end();
  };
}

function isOnScreen({ view }: Editor, position: number): boolean {
  const { top, bottom } = view.coordsAtPos(position);
  return top >= 0 && bottom <= window.innerHeight;
}
