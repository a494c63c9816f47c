import type { Editor } from '@tiptap/core';
import { type RefObject, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { useLocation } from 'react-router';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { readDocument } from '../editor/editor-value';
import { useFormatSettings } from '../editor/format-settings';
import { getTrackedCaret, onTrackedCaretChange } from '../editor/tracked-caret';
import { heightOfBars, isWritingInSight } from '../kit/bars/height-of-bars';
import { bridge } from '../kit/bridge';
import { readStored, writeStored } from '../kit/frame/stored-state';
import { isReturnAwaited, takeReturnMode } from '../kit/keys/focus-new-field';
import { isTextDue } from '../kit/keys/key-queue';
import { isFocusLost } from '../kit/keys/last-place';
import { focusText } from '../kit/keys/text-caret';
import { goToChange } from '../kit/undo/go-to-change';
import { release, scrollBack, showPart } from '../novel/keep-in-place';
import { useLatestNovel } from '../novel/NovelEditorProvider';
import { type NovelStructure, type StructureScene, scenesOf } from '../novel/novel-structure';
import type { RenderQueue } from '../novel/render-queue';
import type { SceneTexts } from '../novel/scene-texts';
import { lineInAddress, type Place, placeInNovel, placeKey, spaceAbove } from './line-in-address';
import { useOutlineSidebar } from './outline-preference';
import { enterScene } from './scene-caret';
import {
  distanceTo,
  edgesOf,
  findLine,
  isInSight,
  keepLine,
  type Line,
  openAt,
  placeAt,
  positionOf,
} from './text-line';

/*
 * The manuscript opens where the writer was, in three steps:
 *
 * 1. `useDestination` finds the line: the one in this entry of the page's history, or else the one in the address.
 * 2. `PagePlace` scrolls to it, keeps the page there while the layout changes, and saves each place to which the writer moves.
 * 3. `resumeCaret` puts the caret where they stopped, unless they are already doing something else.
 */

/** The delay before a new place of the caret is saved, in milliseconds. */
const saveAfter = 400;

interface Destination {
  line: Line;
  /** The scene in which the page opens. */
  sceneId: string;
  /** The scene that gets the caret at its start, because the writer has chosen it, alone or with its chapter. */
  chosenScene?: string;
  /** The writer's place in this entry of the history, if they have gone back or forward to it. */
  formerPlace?: Place;
  /** The text of the scene before an undo or redo that has opened the page. The caret goes to the change. */
  textBefore?: EditorDocument;
}

/** Where the page opens: where the writer was in this entry of the page's history, or where its address leads. */
export function useDestination(structure: NovelStructure): Destination {
  const location = useLocation();
  const entry = placeKey(navigation.currentEntry!.key);
  const scenes = scenesOf(structure);
  const isThere = (sceneId: string | undefined) => scenes.some(({ id }) => id === sceneId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation leads to one place
  const [formerPlace, firstScene] = useMemo(
    () => [readStored<Place | undefined>('sessionStorage', entry, undefined), scenes[0]?.id] as const,
    [location.key],
  );
  const line = isThere(formerPlace?.line?.sceneId) ? formerPlace!.line! : lineInAddress(location, structure);
  // A scene that others put at the beginning later is no destination, or it would get the writer's next letters.
  const sceneId = line.sceneId ?? (isThere(firstScene) ? firstScene! : '');
  const isChosen = !formerPlace && (location.state?.isChosen ?? line.partId === `scene-${sceneId}`);
  const { textBefore } = (!formerPlace && location.state) || {};
  return { line, sceneId, chosenScene: isChosen ? sceneId : undefined, formerPlace, textBefore };
}

const hasBlock = (node: DocumentNode | null | undefined, id: string): boolean =>
  node?.attrs?.id === id || Boolean(node?.content?.some((child) => hasBlock(child, id)));

/** The part of the novel that an address shows. */
const viewIn = (pathname: string) => /\/manuscript\/((act|chapter)\/[^/]+)/.exec(pathname)?.[1];

interface RememberedPlace {
  structure: NovelStructure;
  destination: Destination;
  /** Whether the page can scroll to its destination. */
  isReady: boolean;
  /** Whether places are saved. It is false while the writer only steps through search matches. */
  mayBeSaved: boolean;
  text: RefObject<HTMLElement | null>;
  queue: RenderQueue;
}

export function useRememberedPlace(options: RememberedPlace) {
  const { structure, destination, isReady, mayBeSaved, text, queue } = options;
  const { id: novelId, structureMode } = structure;
  const { key, pathname, search } = useLocation();
  const { texts } = useLatestNovel();
  const { settings } = useFormatSettings();
  const isRemembered = settings.rememberCursorPosition !== false;
  const { isOutlineSidebarOpen } = useOutlineSidebar();
  const [place] = useState(() => new PagePlace());
  // biome-ignore lint/correctness/useExhaustiveDependencies: these change the layout of the whole text
  useLayoutEffect(place.keepLine, [structureMode, settings, isOutlineSidebarOpen]);
  const partsInOrder = structure.acts.flatMap(({ id, chapters }) => [
    `act-${id}`,
    ...chapters.flatMap((chapter) => [
      `chapter-${chapter.id}`,
      ...chapter.scenes.map((scene) => `scene-${scene.id}`),
    ]),
  ]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is a new one after each change of a part
  useLayoutEffect(() => place.followParts(partsInOrder), [partsInOrder.join()]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation is followed once
  useLayoutEffect(() => {
    if (!isReady) return;
    const { line, formerPlace } = destination;
    const blockId = new URLSearchParams(search).get('nodeId');
    if (blockId && !line.blockId && !formerPlace) goToBlock(blockId, line, scenesOf(structure), texts);
    return place.open(line);
  }, [key, isReady]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation has its own entry in the history
  useLayoutEffect(() => {
    if (!isReady) return;
    const entry = placeKey(navigation.currentEntry!.key);
    const saving = { novelId, entry, view: viewIn(pathname), mayBeSaved, isRemembered };
    return place.follow(text.current!, saving);
  }, [mayBeSaved, isRemembered, isReady, key, novelId]);
  /** Gives a scene its editor before all others, even if it is the last one of a long novel. */
  const hurry = async (sceneId: string) => {
    if (texts.stored(sceneId) === undefined) await texts.readAround(scenesOf(structure), sceneId);
    queue.runFor(document.getElementById(`scene-${sceneId}`));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each arrival; the scenes may change while the writer works
  useEffect(() => {
    if (isReady) return resumeCaret(structure, destination, isRemembered ? placeInNovel(novelId) : {}, hurry);
  }, [key, isReady]);
}

/** Goes to a block whose scene the address does not name. It is found when all texts have been read. */
function goToBlock(blockId: string, line: Line, scenes: StructureScene[], texts: SceneTexts) {
  const go = () => {
    const sceneId = scenes.find(({ id }) => hasBlock(texts.stored(id), blockId))?.id;
    if (sceneId) Object.assign(line, { sceneId, blockId, partId: undefined, offset: spaceAbove });
    scrollBack();
  };
  texts.read(scenes).then(go, () => {});
}

interface Saving {
  novelId: string;
  /** The key of the entry in the page's history. */
  entry: string;
  view: string | undefined;
  mayBeSaved: boolean;
  /** Whether the novel opens here next time. */
  isRemembered: boolean;
}

/**
 * The place of the open page: the line at which it stands, and the writer's caret. The line cannot be found any more after
 * the layout has changed. So it is noted whenever the writer moves, and the page returns to it after each other change.
 */
class PagePlace {
  private line: Line | undefined;
  /** The ids of the elements of all acts, chapters and scenes, in their order. */
  private parts: string[] = [];
  private text!: HTMLElement;
  private saving!: Saving;
  /** The size of the text for which the line was noted. */
  private size = '';
  private savedBlock: string | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  readonly keepLine = () => {
    if (this.line) keepLine(this.line);
  };

  followParts(parts: string[]) {
    const former = this.parts;
    this.parts = parts;
    // The browser itself keeps the line when parts are added or deleted, but not when they change places.
    if (parts.length === former.length) return this.keepLine();
    const { sceneId, partId: shown = `scene-${sceneId}` } = this.line ?? {};
    if (!former.includes(shown) || parts.includes(shown)) return;
    // The scene in view was deleted. The page would stand in the middle of the one behind or before it.
    const next = former.slice(former.indexOf(shown)).find((id) => parts.includes(id));
    const part = document.getElementById(next ?? parts.at(-1) ?? '');
    if (!part) return;
    // If nothing follows, the page will show its end. The last part needs its real height for that.
    showPart(part);
    // The page may be keeping the deleted scene in place, and would go to the top of the novel without it.
    if (!next) return release();
    const { top } = part.getBoundingClientRect();
    this.open({ partId: next, offset: Math.max(top - heightOfBars(), 0) });
  }

  /** Scrolls to a line. Returns a function that ends the arrival. */
  open(line: Line) {
    this.line = line;
    return openAt(line);
  }

  /** Follows the writer, and saves where they are. Returns a function that ends this. */
  follow(text: HTMLElement, saving: Saving) {
    Object.assign(this, { text, saving, savedBlock: undefined });
    this.size = this.sizeOfText();
    // The place at which the page has opened is saved too.
    this.saveSoon();
    document.addEventListener('scrollend', this.saveIfScrolled);
    window.addEventListener('pagehide', this.save);
    const stopTracking = onTrackedCaretChange(this.saveSoon);
    const observer = new ResizeObserver(() => {
      if (this.sizeOfText() !== this.size) this.keepLine();
      else scrollBack();
      this.size = this.sizeOfText();
    });
    observer.observe(text);
    return () => {
      document.removeEventListener('scrollend', this.saveIfScrolled);
      window.removeEventListener('pagehide', this.save);
      observer.disconnect();
      stopTracking();
      // The writer may leave right after scrolling. The text is still on the page.
      this.save();
    };
  }

  readonly save = async () => {
    clearTimeout(this.timer);
    this.timer = undefined;
    // In another layout, the page has not returned to its line yet.
    if (this.sizeOfText() === this.size) this.noteLine();
    const { line, saving } = this;
    const { novelId, entry, view, mayBeSaved, isRemembered } = saving;
    if (!mayBeSaved) return;
    const caret = getTrackedCaret();
    const place: Place = {
      ...(line && { line }),
      ...(caret && { caret: placeAt(caret.sceneId, caret.editor, caret.from) }),
      view,
    };
    // The last line stays if the next page has already pushed the text out of sight.
    writeStored('sessionStorage', entry, { ...readStored<Place>('sessionStorage', entry, {}), ...place });
    if (!isRemembered) return;
    // The former caret stays until a text of this page has one.
    writeStored('localStorage', placeKey(novelId), { ...placeInNovel(novelId), ...place });
    if (!line?.blockId || line.blockId === this.savedBlock) return;
    this.savedBlock = line.blockId;
    await bridge.novelViewPositions
      .save({ novelId, entryType: 'node', entryId: line.blockId, sceneId: line.sceneId })
      .catch((error) => console.warn('Failed to persist novel view position', error));
  };

  private noteLine() {
    const { blockId, offset = 0 } = this.line ?? {};
    this.line = findLine();
    // The same line keeps its height. The page scrolls by whole pixels, and the rounding would add up.
    const isSame = blockId && this.line?.blockId === blockId && Math.abs(this.line.offset! - offset) < 1;
    if (isSame) this.line!.offset = offset;
  }

  /** The timer runs on while the writer types, so that not every key leads to a save. */
  private readonly saveSoon = () => {
    this.timer ??= setTimeout(this.save, saveAfter);
  };

  private readonly saveIfScrolled = () => {
    // The browser also scrolls when the layout changes. The page first returns to its line, or it would save a wrong one.
    scrollBack();
    if (!this.line || Math.abs(distanceTo(this.line)) >= 1) this.save();
  };

  /** The width is exact, since lines may wrap differently after a change of less than a pixel. */
  private sizeOfText = () => `${this.text.getBoundingClientRect().width} × ${window.innerHeight}`;
}

/** The first button that adds something to an empty act or chapter, or to an empty novel. */
function addButtonBelow(partId = 'novel-top') {
  const part = document.getElementById(partId);
  return [...document.querySelectorAll<HTMLElement>('.add-buttons button')].find(
    (button) => part && part.compareDocumentPosition(button) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
}

const isBusy = () =>
  !isFocusLost() &&
  (isWritingInSight() || Boolean(document.activeElement!.closest('[role=menu], [role=dialog]')));

/**
 * Restores the caret where the writer stopped, or at the start of the scene that they have chosen, unless they are
 * already doing something else. A caret outside of the screen is restored only if they came to write. Returns a
 * function that stops waiting for the text.
 */
function resumeCaret(
  structure: NovelStructure,
  { line, sceneId: openedScene, chosenScene, formerPlace, textBefore }: Destination,
  stored: Place,
  hurry: (sceneId: string) => Promise<void>,
) {
  // A browser that was killed has lost the latest places. The address has the block that the program has saved.
  const isOutdated = line.blockId && line.blockId !== stored.line?.blockId;
  const saved = formerPlace?.caret ?? (isOutdated ? undefined : stored.caret);
  // The scene with the caret may have been deleted since. The writer goes on where the page stands then.
  const isThere = scenesOf(structure).some(({ id }) => id === saved?.sceneId);
  const last = isThere ? saved! : { ...line, sceneId: openedScene };
  const sceneId = chosenScene || last.sceneId;
  /** Whether the writer waits for the caret. They may still be in the visible text that they are leaving. */
  const isExpected = (comesToWrite: boolean) => {
    if (isTextDue()) return true;
    const caret = getTrackedCaret();
    if (chosenScene) {
      // A link may lead to a beat of the scene in which they are.
      const isInChosen = caret?.sceneId === chosenScene && !line.blockId;
      // An undo from the history shows the scene in which the writer goes on.
      if (isInChosen && !comesToWrite && caret.editor.isFocused) return false;
      return !isBusy() || (comesToWrite && !isInChosen);
    }
    const hasGoneBack = comesToWrite && formerPlace !== undefined;
    if (isBusy()) return hasGoneBack && caret?.editor.isFocused;
    // With a caret, they have already been in a text of this page, and may be at a button now.
    return hasGoneBack || !caret;
  };
  let end = () => {};
  const resume = (editor: Editor) => {
    const comesToWrite = isReturnAwaited();
    const returnMode = takeReturnMode();
    if (!isExpected(comesToWrite)) return;
    // An undo may have opened the page with the card of an entry, which does not have the focus yet.
    if (!returnMode && document.querySelector('#root [role=dialog]')) return;
    const place = positionOf(editor, sceneId === last.sceneId ? last : {});
    if (isInSight(edgesOf(editor, place))) focusText(editor, place);
    // The page has opened at the start of the chosen scene.
    else if (chosenScene) focusText(editor);
    else if (returnMode) {
      focusText(editor, place);
      if (returnMode === 'keys') editor.commands.scrollIntoView();
    }
    if (!textBefore) return;
    // The page has opened at the start of the scene, and would return there.
    release();
    goToChange(editor, readDocument(editor.schema, textBefore));
  };
  // The click that opened the page may still move the focus into a field, so this waits for the next frame.
  const frame = requestAnimationFrame(() => {
    const isEmpty = !line.sceneId && (line.partId || !openedScene);
    const button = isEmpty ? addButtonBelow(line.partId) : undefined;
    if (!button) end = enterScene(sceneId, resume);
    // The next letter presses the button and begins the first scene.
    else if (takeReturnMode()) button.focus();
    // The letters that the writer types wait for this editor.
    if (isReturnAwaited()) hurry(sceneId).catch(console.warn);
  });
  return () => {
    cancelAnimationFrame(frame);
    end();
  };
}
