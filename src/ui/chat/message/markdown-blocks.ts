const FENCE = /^\s*(`{3,}(?=[^`]*$)|~{3,})/;
const REFERENCE = /^ {0,3}\[[^\]\n]+\]:/m;
/** After an empty line, such a line may still belong to what stands before it. */
const GOES_ON = /^(?:\s|(?:[-+*]|\d+[.)])(?:\s|$))/;

/**
 * Cuts a text where Markdown reads its parts apart, so that a reply that grows at its end is read anew only there.
 * In doubt it is not cut.
 */
export function splitMarkdown(text: string): string[] {
  if (REFERENCE.test(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  let fence: string | null = null;
  for (const line of text.split('\n')) {
    const isAfterGap = block.length > 0 && !block.at(-1)!.trim();
    if (!fence && isAfterGap && line.trim() && !GOES_ON.test(line)) {
      blocks.push(block.join('\n'));
      block = [];
    }
    block.push(line);
    const marker: string | undefined = FENCE.exec(line)?.[1];
    if (!fence) fence = marker ?? null;
    else if (marker?.startsWith(fence) && line.trim() === marker) fence = null;
  }
  return [...blocks, block.join('\n')];
}
