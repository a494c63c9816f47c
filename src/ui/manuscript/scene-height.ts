const frame = 130;
const perCharacter = 0.28;

/**
 * About how high a scene will be, for a scrollbar that tells the truth before the scene is drawn. It is known from the
 * start: when the height that it expects around the reader's place changes, the browser lets go of that place.
 */
export const expectedHeight = ({ textLength }: { textLength?: number | null }): number =>
  Math.round(frame + (textLength ?? 0) * perCharacter);
