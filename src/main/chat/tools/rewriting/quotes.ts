/** The typographic quotes, and the Ukrainian apostrophe, with what models write in their place. */
const PLAIN: Record<string, string> = {
  ...{ '“': '"', '”': '"', '„': '"', '«': '"', '»': '"' },
  ...{ '‘': "'", '’': "'", '‚': "'", ʼ: "'" },
};
const TYPOGRAPHIC = /[“”„«»‘’‚ʼ]/g;

/** Replaces typographic quotes by those of the keyboard. */
const plainQuotes = (text: string) => text.replace(TYPOGRAPHIC, (quote) => PLAIN[quote]!);

/**
 * Returns a function that normalizes the quotes of both texts for their comparison. Many models write only plain quotes:
 * if other words have changed too, the writer's typographic quotes stay. If nothing else has changed, the quotes are
 * the change.
 */
export function quoteNormalizer(present: string, written: string): (text: string) => string {
  const isTypedPlain = present.search(TYPOGRAPHIC) >= 0 && written.search(TYPOGRAPHIC) < 0;
  const collapseSpace = (text: string) => text.replace(/\s+/g, ' ').trim();
  return isTypedPlain && collapseSpace(plainQuotes(present)) !== collapseSpace(written)
    ? plainQuotes
    : (text) => text;
}
