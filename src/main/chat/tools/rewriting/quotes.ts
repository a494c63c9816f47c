const PLAIN: Record<string, string> = { '“': '"', '”': '"', '„': '"', '‘': "'", '’': "'", '‚': "'" };
const TYPOGRAPHIC = /[“”„‘’‚]/g;

/** Replaces typographic quotes by those of the keyboard. */
const plainQuotes = (text: string) => text.replace(TYPOGRAPHIC, (quote) => PLAIN[quote]!);

/**
 * Returns the function that normalizes both texts before they are compared. Many models write plain quotes only: if
 * other words have changed too, the writer's typographic quotes stay. If nothing else has changed, the quotes are the
 * change.
 */
export function comparing(present: string, written: string): (text: string) => string {
  const isTypedPlain = present.search(TYPOGRAPHIC) >= 0 && written.search(TYPOGRAPHIC) < 0;
  const collapseSpace = (text: string) => text.replace(/\s+/g, ' ').trim();
  return isTypedPlain && collapseSpace(plainQuotes(present)) !== collapseSpace(written)
    ? plainQuotes
    : (text) => text;
}
