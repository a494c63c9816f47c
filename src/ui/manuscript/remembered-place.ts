import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useEffect, useLayoutEffect, useMemo } from 'react';
import { useLocation } from 'react-router';
import { getTrackedCaret, onTrackedCaretChange } from '../editor/tracked-caret';
import { isWritingInSight } from '../kit/bars/keep-focus';
import { bridge } from '../kit/bridge';
import { readStored, writeStored } from '../kit/frame/stored-state';
import { edgeOfText, focusText, takeReturnMode } from '../kit/keys/focus-new-field';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { type NovelStructure, scenesOf } from '../novel/novel-structure';
import { enterScene } from './scene-caret';
import { findViewPosition, type ViewPosition } from './view-position';

/** The delay before the scroll position and the caret are saved, in milliseconds. */
const saveAfter = 400;

/** Where the writer was. The browser keeps it for each entry of the page's history, and for each novel. */
interface Place {
  position?: ViewPosition;
  caret?: CaretPlace;
}
const novelKey = (novelId: string) => `manuscript.place:${novelId}`;
const entryKey = () => `manuscript.place:${navigation.currentEntry!.key}`;

/** Where the writer was when they left this entry of the page's history. Null if it is a new one. */
export function useLeftPlace(): Place | null {
  const { key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation leads to one place
  return useMemo(() => readStored('sessionStorage', entryKey(), null), [key]);
}

/** The saved position of the novel with its line, if it is in this block. */
export function savedPosition(novelId: string, blockId: string): ViewPosition | undefined {
  const { position } = readStored<Place>('localStorage', novelKey(novelId), {});
  return position?.entryId === blockId ? position : undefined;
}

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
  /** Whether places are stored for the next start. It is false while the writer steps through search matches. */
  savesPlace: boolean;
  /** Whether the page has finished scrolling to its place. */
  hasArrived: boolean;
  /** Whether headings count as positions. Such a position opens the view of that act or chapter only. */
  withHeadings: boolean;
  /** Where the writer was before, if they have gone back. */
  left: Place | null;
  /** The scene that the writer has chosen, alone or with its chapter. */
  chosenScene: string | undefined;
  /** The first scene on the page. */
  firstScene: string;
}

/** Restores the caret, and saves the scroll position and the caret while the writer works. */
export function useRememberedPlace(place: RememberedPlace) {
  const { structure, savesPlace, hasArrived, withHeadings, left, chosenScene, firstScene } = place;
  const novelId = structure.id;
  const order = useMemo(() => orderOf(structure), [structure]);
  const { key } = useLocation();
  const { registerSaveHandler } = useSavingRegister();
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each arrival; the scenes may change while the writer works
  useEffect(() => {
    // A scene that the writer has chosen gets the caret even if they do not want places to be remembered.
    if (hasArrived && (chosenScene || left || savesPlace))
      return resumeCaret(structure, chosenScene, firstScene, left?.caret);
    // No caret is restored here, so the writer's keys must not wait for it.
    if (hasArrived) takeReturnMode();
  }, [hasArrived]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a position is deleted with its act or chapter, so a new `order` saves again
  useLayoutEffect(() => {
    const entry = entryKey();
    let savedBlock: string | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = async () => {
      clearTimeout(timer);
      timer = undefined;
      const caret = currentCaret();
      const position = hasArrived ? findViewPosition({ withHeadings }) : null;
      const place: Place = { ...(position && { position }), ...(caret && { caret }) };
      if (position) writeStored('sessionStorage', entry, place);
      if (!savesPlace) return;
      const before = readStored<Place>('localStorage', novelKey(novelId), {});
      writeStored('localStorage', novelKey(novelId), { ...before, ...place });
      if (!position || position.entryId === savedBlock) return;
      const { entryType, entryId, sceneId } = position;
      savedBlock = entryId;
      await bridge.novelViewPositions
        .save({ novelId, entryType, entryId, sceneId })
        .catch((error) => console.warn('Failed to persist novel view position', error));
    };
    // The timer runs on while the writer scrolls or types, so that not every event leads to a save.
    const saveSoon = () => {
      timer ??= setTimeout(save, saveAfter);
    };
    // The position at which the page has opened is saved too.
    saveSoon();
    window.addEventListener('scroll', saveSoon, { passive: true });
    const stopTracking = onTrackedCaretChange(saveSoon);
    const unregister = registerSaveHandler('view-position', save);
    return () => {
      window.removeEventListener('scroll', saveSoon);
      stopTracking();
      unregister();
      // The writer may leave right after scrolling. The text is still on the page.
      save();
    };
  }, [savesPlace, hasArrived, key, order, novelId, withHeadings, registerSaveHandler]);
}

const isElsewhere = () =>
  isWritingInSight() || Boolean(document.activeElement?.closest('[role=menu], [role=dialog]'));

function currentCaret(): CaretPlace | undefined {
  const caret = getTrackedCaret();
  if (!caret) return;
  const { parent, parentOffset } = caret.editor.state.doc.resolve(caret.from);
  return [caret.sceneId, caret.from, parent.attrs.id, parent.content.size - parentOffset];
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
function resumeCaret(
  structure: NovelStructure,
  chosenSceneId: string | undefined,
  firstSceneId: string,
  left: CaretPlace | undefined,
) {
  const saved = left ?? readStored<Place>('localStorage', novelKey(structure.id), {}).caret ?? [];
  // The scene with the caret may have been deleted since.
  const last: CaretPlace = scenesOf(structure).some(({ id }) => id === saved[0]) ? saved : [];
  const [lastSceneId = firstSceneId] = last;
  const sceneId = chosenSceneId || lastSceneId;
  let end = () => {};
  const resume = (editor: Editor) => {
    const returnMode = takeReturnMode();
    const caret = getTrackedCaret();
    const isInText = Boolean(caret?.editor.isFocused);
    // The writer has gone to another scene or back, although the text in which they were may still be visible.
    const isLeaving =
      returnMode && (chosenSceneId ? caret?.sceneId !== chosenSceneId : left && (isInText || !isElsewhere()));
    // Without that, they have already been in a text of this page, and may be at a button now.
    if (!isLeaving && (isElsewhere() || (caret && !chosenSceneId))) return;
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
