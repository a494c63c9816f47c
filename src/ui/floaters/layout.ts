/*
 * Turns a floater's bubble position, mode and wished sizes into the rectangles of everything drawn
 * for it. computeFloaterLayout first picks the side for the bar, then places the bar, and from the
 * bar the buttons, the label and the card; the resize handles follow from the card. Minimal mode
 * stops after the bubble and its close button. The side of the last layout comes in as
 * previousSide, because no state of a floater is kept here. The width to wish for comes from
 * measureLabelWidth and desiredCompactBarWidth, which computeFloaterLayout does not call itself.
 */
import type { FloaterMode } from '#shared/records/preferences';
import type { FloaterResizeHandle } from '#shared/records/windows';
import { BUBBLE_SIZE, clamp, type FloaterBounds } from './bubbles';

/** The layout of one floater: its bubble, the bar beside it, and the card at the bar. */

export interface FloaterRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface ResizeHandleRect {
  id: FloaterResizeHandle;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The side of the bubble to which the bar extends. */
type FloaterSide = 'left' | 'right';

interface FloaterBarButtonRects {
  collapseButtonRect: FloaterRect;
  toggleButtonRect: FloaterRect;
  dialogueButtonRect: FloaterRect | null;
  chatButtonRect: FloaterRect | null;
}

/**
 * In minimal mode all of these are null. With a bar, collapse and toggle are set, and the other
 * two depend on the input.
 */
type OrNull<Parts> = { [Part in keyof Parts]: Parts[Part] | null };

export interface FloaterLayout extends OrNull<FloaterBarButtonRects> {
  mode: FloaterMode;
  side: FloaterSide;
  avatarRect: FloaterRect;
  barRect: FloaterRect | null;
  labelRect: FloaterRect | null;
  closeButtonRect: FloaterRect;
  cardRect: FloaterRect | null;
  resizeHandleRects: ResizeHandleRect[];
  /** The area that other floaters must not overlap. */
  hitTargetRect: FloaterRect;
}

interface FloaterLayoutInput {
  mode: FloaterMode;
  x: number;
  y: number;
  bounds: FloaterBounds;
  desiredCompactWidth?: number | null;
  desiredExtendedWidth?: number | null;
  desiredExtendedHeight?: number | null;
  previousSide?: FloaterSide | null;
  showDialogueButton?: boolean;
  showChatButton?: boolean;
}

export const CARD = { width: 420, minWidth: 320, height: 360, minHeight: 220, gap: 4 };
const BAR = { height: 38, overlap: 26, minWidth: 152, maxWidth: 260 };
const BUTTON = 18;
const BUTTON_INSET = 8;
/** The distance from one button of the bar to the next. */
const BUTTON_STEP = BUTTON + 5;
const LABEL_GAP = 8;
const LABEL_TO_BUBBLE = 10;
const CLOSE_OVERHANG = 4;
const SIDE_HYSTERESIS = 24;
const FALLBACK_LETTER = 7.6;

export function computeFloaterLayout(input: FloaterLayoutInput): FloaterLayout {
  const { mode, x, y, bounds, previousSide = null } = input;
  const avatarRect = { left: x, top: y, width: BUBBLE_SIZE, height: BUBBLE_SIZE };
  // The bar reaches BAR.overlap pixels into the bubble, so each side offers that much more than
  // the gap to the edge. With x = 100 the left side has room for 126.
  const room = {
    left: Math.max(0, x + BAR.overlap),
    right: Math.max(0, bounds.maxX - x + BAR.overlap),
  };
  const wanted = Math.max(BAR.minWidth, input.desiredCompactWidth ?? 0);
  const side =
    mode === 'minimal'
      ? chooseFloaterSide(room, previousSide)
      : chooseCompactSide(wanted, room, previousSide);
  const bubble = {
    mode,
    side,
    avatarRect,
    closeButtonRect: {
      left: side === 'left' ? x + BUBBLE_SIZE + CLOSE_OVERHANG - BUTTON : x - CLOSE_OVERHANG,
      top: y - CLOSE_OVERHANG,
      width: BUTTON,
      height: BUTTON,
    },
  };
  if (mode === 'minimal') return { ...bubble, ...withoutBar, hitTargetRect: avatarRect };

  // Where room is short, the bar shrinks even below BAR.minWidth instead of crossing the edge:
  // with x = 100 on the left, a wish for 200 becomes 126, and the bar starts at 0.
  const width = Math.max(1, Math.min(wanted, room[side]));
  const barRect = {
    left: side === 'left' ? x - width + BAR.overlap : x + BUBBLE_SIZE - BAR.overlap,
    top: y + (BUBBLE_SIZE - BAR.height) / 2,
    width,
    height: BAR.height,
  };
  const buttons = computeFloaterBarButtonRects(
    barRect,
    side,
    input.showDialogueButton === true,
    input.showChatButton === true,
  );
  const { toggleButtonRect, dialogueButtonRect, chatButtonRect } = buttons;
  // The label is bounded by the button nearest the bubble: the last one shown on the left, but
  // toggle on the right, where the buttons are listed in reverse.
  const innerButton =
    side === 'left' ? (chatButtonRect ?? dialogueButtonRect ?? toggleButtonRect) : toggleButtonRect;
  const cardRect = mode === 'extended' ? cardBeside(barRect, input) : null;
  return {
    ...bubble,
    ...buttons,
    barRect,
    labelRect: computeLabelRect(barRect, side, x, innerButton),
    cardRect,
    resizeHandleRects: cardRect ? handles.map((id) => computeResizeHandleRect(cardRect, id)) : [],
    hitTargetRect: unionRect([avatarRect, barRect]),
  };
}

/**
 * Minimal layouts share this one resizeHandleRects array, so it must not be changed in place.
 */
const withoutBar = {
  barRect: null,
  labelRect: null,
  collapseButtonRect: null,
  toggleButtonRect: null,
  dialogueButtonRect: null,
  chatButtonRect: null,
  cardRect: null,
  resizeHandleRects: [],
};

type Room = Record<FloaterSide, number>;

/**
 * Chooses the side with more room. The bar changes sides only for clearly more, so that it does not flip while dragged.
 */
function chooseFloaterSide({ left, right }: Room, previous: FloaterSide | null): FloaterSide {
  // With 100 on the left and 124 on the right the bar stays left, since the difference must exceed
  // 24; at 125 it moves.
  if (previous === 'left') return right - left > SIDE_HYSTERESIS ? 'right' : 'left';
  if (previous === 'right') return left - right > SIDE_HYSTERESIS ? 'left' : 'right';
  return right > left ? 'right' : 'left';
}

function chooseCompactSide(width: number, room: Room, previous: FloaterSide | null): FloaterSide {
  const [fitsLeft, fitsRight] = [width <= room.left, width <= room.right];
  // A side that alone has room wins at once, whatever the previous side was. The hysteresis counts
  // only when both sides fit or neither does.
  if (fitsLeft !== fitsRight) return fitsLeft ? 'left' : 'right';
  return chooseFloaterSide(room, previous);
}

/** Places the buttons from the outer end of the bar. Toggle, dialogue and chat have the same order on both sides. */
function computeFloaterBarButtonRects(
  bar: FloaterRect,
  side: FloaterSide,
  showDialogue: boolean,
  showChat: boolean,
): FloaterBarButtonRects {
  const top = bar.top + (bar.height - BUTTON) / 2;
  const order = ['toggle', ...(showDialogue ? ['dialogue'] : []), ...(showChat ? ['chat'] : [])];
  // Index 0 is the outer end. On the right the index grows leftwards, so the list is reversed to
  // keep toggle left of dialogue and dialogue left of chat.
  const inwards = ['collapse', ...(side === 'left' ? order : order.reverse())];
  const button = (name: string): FloaterRect | null => {
    // A button that is not shown has index -1, so its step is -23 and it gets null. Toggle on the
    // left has index 1 and starts 8 + 23 = 31 pixels into the bar.
    const step = inwards.indexOf(name) * BUTTON_STEP;
    if (step < 0) return null;
    const left =
      side === 'left' ? bar.left + BUTTON_INSET + step : bar.left + bar.width - BUTTON_INSET - BUTTON - step;
    return { left, top, width: BUTTON, height: BUTTON };
  };
  return {
    collapseButtonRect: button('collapse')!,
    toggleButtonRect: button('toggle')!,
    dialogueButtonRect: button('dialogue'),
    chatButtonRect: button('chat'),
  };
}

function computeLabelRect(
  bar: FloaterRect,
  side: FloaterSide,
  bubbleX: number,
  innerButton: FloaterRect,
): FloaterRect {
  const left =
    side === 'left'
      ? innerButton.left + innerButton.width + LABEL_GAP
      : bubbleX + BUBBLE_SIZE + LABEL_TO_BUBBLE;
  const end = side === 'left' ? bubbleX - LABEL_TO_BUBBLE : innerButton.left - LABEL_GAP;
  // The width is 0 when the buttons of a narrow bar leave no space before the bubble.
  return { left, top: bar.top, width: Math.max(0, end - left), height: bar.height };
}

/** Centres the card below the bar, or above it when there is no room below. The card never exceeds the window. */
function cardBeside(bar: FloaterRect, input: FloaterLayoutInput): FloaterRect {
  // The bounds limit the bubble's upper left corner, so its size is added to get the whole area.
  const area = { width: input.bounds.maxX + BUBBLE_SIZE, height: input.bounds.maxY + BUBBLE_SIZE };
  const below = bar.top + bar.height + CARD.gap;
  const room = { above: bar.top - CARD.gap, below: area.height - below };
  // A card above needs both: too little room below, and more above. With the bar at 300 in an area
  // 500 high, 158 remain below and 296 above, so a card of the default height shrinks to 296 and
  // starts at 0.
  const isAbove = room.below < CARD.minHeight && room.above > room.below;
  const height = clamp(
    input.desiredExtendedHeight ?? CARD.height,
    CARD.minHeight,
    isAbove ? room.above : room.below,
  );
  const width = clamp(input.desiredExtendedWidth ?? CARD.width, CARD.minWidth, area.width);
  const left = clamp(bar.left + (bar.width - width) / 2, 0, area.width - width);
  return { left, top: isAbove ? room.above - height : below, width, height };
}

const handles: FloaterResizeHandle[] = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw'];
const EDGE = 12;
const CORNER = 16;

/** Corner handles are centred on the corners of the card; edge handles fill the space between them. */
export function computeResizeHandleRect(card: FloaterRect, id: FloaterResizeHandle): ResizeHandleRect {
  const isCorner = id.length === 2;
  const thickness = isCorner ? CORNER : EDGE;
  // Works on one axis: a handle named for the start or end of the axis straddles that edge, any
  // other runs along it without the corners. For a card at left 100 and 420 wide, 'n' spans 116 to
  // 504 across, and 'nw' spans 92 to 108.
  const along = (start: number, length: number, before: string, after: string) => {
    if (id.includes(before)) return [start - thickness / 2, thickness] as const;
    if (id.includes(after)) return [start + length - thickness / 2, thickness] as const;
    return [start + CORNER, Math.max(0, length - 2 * CORNER)] as const;
  };
  const [x, width] = along(card.left, card.width, 'w', 'e');
  const [y, height] = along(card.top, card.height, 'n', 's');
  return { id, x, y, width, height };
}

/**
 * Needs at least one rectangle: for an empty list the minimum is Infinity, and so are left and
 * top.
 */
function unionRect(rects: readonly FloaterRect[]): FloaterRect {
  const left = Math.min(...rects.map((rect) => rect.left));
  const top = Math.min(...rects.map((rect) => rect.top));
  const right = Math.max(...rects.map((rect) => rect.left + rect.width));
  const bottom = Math.max(...rects.map((rect) => rect.top + rect.height));
  return { left, top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

/**
 * Undefined means not tried yet, null means that there is no canvas. Either result is kept, so the
 * context is requested once.
 */
let drawing: CanvasRenderingContext2D | null | undefined;

/** The width in whole pixels. Without a canvas, as in unit tests, it is estimated from the number of letters. */
export function measureLabelWidth(text: string, font: string): number {
  const label = text.trim();
  if (drawing === undefined)
    drawing = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d');
  if (!drawing) return Math.ceil(label.length * FALLBACK_LETTER);
  drawing.font = font;
  return Math.ceil(drawing.measureText(label).width);
}

export function desiredCompactBarWidth(
  labelWidth: number,
  buttons: { showDialogueButton: boolean; showChatButton: boolean },
): number {
  const inBubble = BUBBLE_SIZE - BAR.overlap;
  // Counts toggle and the optional buttons. Collapse is covered below by BUTTON and BUTTON_INSET,
  // so this must match the buttons that computeFloaterBarButtonRects places.
  const count = 1 + Number(buttons.showDialogueButton) + Number(buttons.showChatButton);
  const beside = inBubble + LABEL_TO_BUBBLE + LABEL_GAP + BUTTON + BUTTON_INSET + count * BUTTON_STEP;
  return clamp(Math.ceil(labelWidth) + beside, BAR.minWidth, BAR.maxWidth);
}
