/** Replaces typographic quotes, and the Ukrainian apostrophe, by those of the keyboard. */
export const plainQuotes = (text: string) => text.replace(/[“”„«»]/g, '"').replace(/[‘’‚ʼ]/g, "'");

/**
 * Returns a function that normalizes the quotes of both texts for their comparison. Many models write only plain quotes:
 * if other words or paragraphs have changed too, the writer's typographic quotes stay. If nothing else has changed, the
 * quotes are the change.
 */
export function quoteNormalizer(present: string, written: string): (text: string) => string {
  const isTypedPlain = plainQuotes(present) !== present && plainQuotes(written) === written;
  const collapseSpace = (text: string) =>
    text
      .replace(/[^\S\n]+/g, ' ')
      .replace(/\s*\n\s*/g, '\n')
      .trim();
  return isTypedPlain && collapseSpace(plainQuotes(present)) !== collapseSpace(written)
    ? plainQuotes
    : (text) => text;
}
