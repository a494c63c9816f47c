import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { isWritingInSight } from '../kit/bars/keep-focus';
import { bridge } from '../kit/bridge';
import { edgeOfText, focusText, takeReturnMode } from '../kit/keys/focus-new-field';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import type { NovelStructure } from '../novel/novel-structure';
import { getTrackedCaret, onTrackedCaretChange } from './caret-registry';
import { enterScene } from './scene-caret';
import { findTopViewPosition, type ViewPosition } from './view-position';

/** Where the writer stopped in each novel: what stood at the top of the window, and the caret. */

const saveAfter = 400;

const offsetKey = (novelId: string) => `manuscript.view.offset:${novelId}`;
const caretKey = (novelId: string) => `manuscript.caret:${novelId}`;
const readPlace = (key: string) => JSON.parse(localStorage.getItem(key) ?? '[]');

export async function saveViewPosition(novelId: string | null | undefined, position: ViewPosition | null) {
  if (!novelId || !position) return null;
  const { offset = 0, letter, ...place } = position;
  localStorage.setItem(offsetKey(novelId), JSON.stringify([position.entryId, offset, letter]));
  return (await bridge.novelViewPositions.save({ novelId, ...place })).data;
}

/** The line within a long paragraph, for the place that was saved last in the novel. */
export function savedLine(novelId: string, entryId: string): Pick<ViewPosition, 'letter' | 'offset'> {
  const [savedId, offset, letter]: [string?, number?, number?] = readPlace(offsetKey(novelId));
  return savedId === entryId ? { offset, letter: letter ?? undefined } : {};
}

const keyOf = (position: ViewPosition) => Object.values(position).join(':');

/** Changes whenever parts come, go or change places. */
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
  /** Whether the writer is where they want to be, and that may be remembered. */
  isOwnPlace: boolean;
  /** Whether what is on screen is that place already. A quick writer has typed before. */
  hasArrived: boolean;
  /** A place at the heading of an act or a chapter opens the manuscript in the view of that part alone. */
  withHeadings: boolean;
  /** The scene that the writer has chosen to write in, by itself or with its chapter. */
  chosenScene: string | undefined;
  /** The scene with which the page begins. */
  firstScene: string;
}

/** Gives the writer their caret back, and remembers where they are while they scroll. */
export function useRememberedPlace(place: RememberedPlace) {
  const { structure, withHeadings, chosenScene, firstScene } = place;
  const isOwnPlace = place.isOwnPlace && place.hasArrived;
  const novelId = structure.id;
  const order = useMemo(() => orderOf(structure), [structure]);
  const { registerSaveHandler } = useSavingRegister();
  const saveNow = useRef<(() => void) | undefined>(undefined);
  // Whoever leaves has moved the caret or still scrolls: here the text stands on the page for the last time.
  useLayoutEffect(() => () => saveNow.current?.(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each arrival; the scenes may change while the writer works
  useEffect(() => {
    if (chosenScene ? place.hasArrived : isOwnPlace) return resumeCaret(novelId, chosenScene, firstScene);
    // Nobody gives them a caret, and their keys wait for none.
    if (place.hasArrived) takeReturnMode();
  }, [place.hasArrived]);
  useKeptCaret(novelId, place.isOwnPlace);
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another order the same place is saved again
  useEffect(() => {
    if (!isOwnPlace) return;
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
    // One save for a stretch of scrolling, not one for every line that passes.
    const onScroll = () => {
      timer ??= setTimeout(save, saveAfter);
    };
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
  }, [isOwnPlace, order, novelId, withHeadings, registerSaveHandler]);
}

function useKeptCaret(novelId: string, isOwn: boolean) {
  const { registerSaveHandler } = useSavingRegister();
  useLayoutEffect(() => {
    if (!isOwn) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const remember = async () => rememberCaret(novelId);
    // A power cut asks nobody where they were, and a writer who types on may not scroll for a long time.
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
  }, [novelId, isOwn, registerSaveHandler]);
}

const isElsewhere = () =>
  isWritingInSight() || Boolean(document.activeElement?.closest('[role=menu], [role=dialog]'));

function rememberCaret(novelId: string) {
  const caret = getTrackedCaret();
  if (!caret) return;
  const { parent, parentOffset } = caret.editor.state.doc.resolve(caret.from);
  const place: CaretPlace = [caret.sceneId, caret.from, parent.attrs.id, parent.content.size - parentOffset];
  localStorage.setItem(caretKey(novelId), JSON.stringify(place));
}

/** A block has no lasting id before the writer has changed its scene. */
type CaretPlace = [sceneId?: string, position?: number, blockId?: string, lettersAfter?: number];

/** The last words may have come after the caret was remembered, and others may have written elsewhere in the scene. */
function findCaret(doc: Node, [, position, blockId, lettersAfter = 0]: CaretPlace): number | undefined {
  let caret = position;
  doc.descendants((node, start) => {
    if (node.isTextblock && node.attrs.id === blockId)
      caret = start + 1 + Math.max(node.content.size - lettersAfter, 0);
  });
  return caret;
}

/**
 * Puts the caret back to where the writer stopped, or into a novel that is new to them, unless they are doing something
 * else. Who chose a scene to write in finds it there. Out of sight it is only for who came to write: the first key leads
 * there, and who came by the keyboard, which has scrolled the page from button to button, is taken there at once. Returns
 * what ends the waiting for a text that is still to come.
 */
function resumeCaret(novelId: string, chosenSceneId: string | undefined, firstSceneId: string) {
  const last: CaretPlace = readPlace(caretKey(novelId));
  const [lastSceneId = firstSceneId] = last;
  const sceneId = chosenSceneId || lastSceneId;
  let end = () => {};
  const resume = (editor: Editor) => {
    const way = takeReturnMode();
    // Who has been in a text of this page is where they want to be, also at a button beside it.
    const isSettled = !chosenSceneId && getTrackedCaret();
    // Who has chosen a chapter leaves the text in which they were, though they may still see it.
    const isLeaving = chosenSceneId && way && getTrackedCaret()?.sceneId !== chosenSceneId;
    if (isSettled || (!isLeaving && isElsewhere())) return;
    const start = edgeOfText(editor.state, 'start').head;
    // The text may have become shorter than it was.
    const end = edgeOfText(editor.state, 'end').head;
    const place = sceneId === lastSceneId ? Math.min(findCaret(editor.state.doc, last) ?? start, end) : start;
    if (isOnScreen(editor, place)) focusText(editor, place);
    else if (chosenSceneId) focusText(editor);
    else if (way) {
      focusText(editor, place);
      if (way === 'keys') editor.commands.scrollIntoView();
    }
  };
  // The click by which the writer has arrived may be leading them into a field.
  const picture = requestAnimationFrame(() => {
    end = enterScene(sceneId, resume);
  });
  return () => {
    cancelAnimationFrame(picture);
    end();
  };
}

function isOnScreen({ view }: Editor, position: number): boolean {
  const { top, bottom } = view.coordsAtPos(position);
  return top >= 0 && bottom <= window.innerHeight;
}
