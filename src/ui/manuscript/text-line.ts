import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import { Selection } from '@tiptap/pm/state';
import { getTrackedCaret } from '../editor/tracked-caret';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { edgeOfText, selectionNear } from '../kit/keys/text-caret';
import { distanceFromScreen } from '../novel/distance-from-screen';
import { keepInPlace, partOfPixel, showPart, showPartsInView } from '../novel/keep-in-place';

/**
 * A position in the text of a scene. Text may be added before it, so it counts from the end of its block if that still
 * exists. The position in the document is needed too, since blocks have no lasting id until their scene is edited.
 */
export interface TextPlace {
  sceneId: string;
  position?: number;
  blockId?: string;
  lettersAfter?: number;
}

/** A line of the manuscript and its height on the screen. */
export interface Line extends Partial<TextPlace> {
  /** The element at which the page opens, if it is an act, a chapter or a whole scene. */
  partId?: string;
  /** The distance from the lower edge of the bars down to the line, in pixels. */
  offset?: number;
}

/** The room for a line at the lower edge of the window, in pixels. */
const lineRoom = 40;

export const editorOf = (sceneId: string): Editor | undefined =>
  document.querySelector<TiptapEditorHTMLElement>(`#scene-${CSS.escape(sceneId)} .scene-text .ProseMirror`)
    ?.editor;

export function placeAt(sceneId: string, { state }: Editor, position: number): TextPlace {
  const { parent, parentOffset } = state.doc.resolve(position);
  return { sceneId, position, blockId: parent.attrs.id, lettersAfter: parent.content.size - parentOffset };
}

/** The position of a place in the text as it is now. */
export function positionOf(
  { view }: Editor,
  { position, blockId, lettersAfter }: Partial<TextPlace>,
): number {
  let found = position ?? edgeOfText(view, 'start').head;
  view.state.doc.descendants((node, start) => {
    if (blockId && node.attrs.id === blockId)
      found = start + 1 + Math.max(node.content.size - (lettersAfter ?? node.content.size), 0);
  });
  // The text may be shorter now, and the text of a beat begins further inside its block.
  return selectionNear(view, found).head;
}

type Edges = Pick<DOMRect, 'top' | 'bottom'>;

/** The place of a position on the screen. For text in a folded block, it is the place of the block. */
export function edgesOf({ view }: Editor, position: number): Edges {
  const line = view.coordsAtPos(position);
  if (line.bottom > line.top) return line;
  const { node } = view.domAtPos(position);
  let shown = node instanceof Element ? node : node.parentElement;
  while (shown && !shown.getClientRects().length) shown = shown.parentElement;
  return shown?.getBoundingClientRect() ?? { top: 0, bottom: 0 };
}

export const isInSight = ({ top, bottom }: Edges) => top >= heightOfBars() && bottom <= window.innerHeight;

/** The line with the caret, unless the writer has scrolled away from it. */
export function findCaretLine(): Line | undefined {
  const caret = getTrackedCaret();
  // A caret in a distant scene is not measured, because the browser has not laid out its text.
  const isNear = caret && distanceFromScreen(caret.editor.view.dom) === 0;
  if (!isNear || !isInSight(edgesOf(caret.editor, caret.from))) return undefined;
  return lineAt(caret.sceneId, caret.editor, caret.from);
}

/** The line with the caret, or else the line at the top. Undefined while the scene there has no editor. */
export function findLine(): Line | undefined {
  const caretLine = findCaretLine();
  if (caretLine) return caretLine;
  const bars = heightOfBars();
  const scene = [...document.querySelectorAll<HTMLElement>('.scene')].find(
    (each) => distanceFromScreen(each) === 0 && each.getBoundingClientRect().bottom > bars,
  );
  const sceneId = scene?.dataset.sceneId ?? '';
  const editor = editorOf(sceneId);
  if (!editor) return undefined;
  const position = editor.state.doc.resolve(positionAtHeight(editor, bars));
  return lineAt(sceneId, editor, Selection.near(position).head);
}

/** The lower edge of the last line. There is empty room below it in the editor, and more if the outline of the scene is long. */
export const bottomOfText = ({ view }: Pick<Editor, 'view'>): number =>
  view.dom.lastElementChild!.getBoundingClientRect().bottom;

/** The start of the line at a height of the window, or of the text's first or last line if that is nearest. */
export function positionAtHeight({ view }: Editor, height: number): number {
  const { left, top } = view.dom.getBoundingClientRect();
  const start = { left: left + 1, top: Math.min(Math.max(top, height) + 1, bottomOfText({ view }) - 1) };
  return view.posAtCoords(start)?.pos ?? 0;
}

const lineAt = (sceneId: string, editor: Editor, position: number): Line => ({
  ...placeAt(sceneId, editor, position),
  offset: edgesOf(editor, position).top - partOfPixel - heightOfBars(),
});

const partOf = ({ sceneId, partId = `scene-${sceneId}` }: Line) => document.getElementById(partId);

/** The distance to scroll until a line is at its height. A deleted one leads to the top of the novel. */
export function distanceTo(line: Line): number {
  // The writer may have left the manuscript.
  if (!document.getElementById('novel-top')) return 0;
  const part = partOf(line);
  if (!part) return -window.scrollY;
  const editor = line.partId ? undefined : editorOf(line.sceneId!);
  const { top } = editor ? edgesOf(editor, positionOf(editor, line)) : part.getBoundingClientRect();
  // The window may be lower now than when the line was found.
  return top - Math.min(heightOfBars() + (line.offset ?? 0), window.innerHeight - lineRoom);
}

/** Keeps a line at its height while the layout changes, until the writer moves. */
export const keepLine = (line: Line) => keepInPlace(() => distanceTo(line));

/** Opens the page at a line. In the same frame, all that is in view gets its real height. */
export function openAt(line: Line) {
  const part = partOf(line);
  if (part) showPart(part);
  keepLine(line);
  showPartsInView();
  return keepLine(line);
}
