const PLAIN: Record<string, string> = { '“': '"', '”': '"', '„': '"', '‘': "'", '’': "'", '‚': "'" };
const PRINTED = /[“”„‘’‚]/g;

/** As a keyboard has them. */
const plainQuotes = (text: string) => text.replace(PRINTED, (quote) => PLAIN[quote]!);

/**
 * How the words of two texts are compared. Many models write plain quotes throughout, whatever they were asked for: then
 * the printed ones of the writer are no change. They are if nothing else is.
 */
export function comparing(present: string, written: string): (text: string) => string {
  const isTypedPlain = present.search(PRINTED) >= 0 && written.search(PRINTED) < 0;
  const squeeze = (text: string) => text.replace(/\s+/g, ' ').trim();
  return isTypedPlain && squeeze(plainQuotes(present)) !== squeeze(written) ? plainQuotes : (text) => text;
}
