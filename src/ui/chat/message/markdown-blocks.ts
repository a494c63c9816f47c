const FENCE = /^(\s*)(`{3,}(?=[^`]*$)|~{3,})/;
const REFERENCE = /^ {0,3}\[[^\]\n]+\]:/m;
/** After an empty line, such a line may still belong to what stands before it. */
const GOES_ON = /^(?:\s|(?:[-+*]|\d+[.)])(?:\s|$))/;
const UNCLEAR = 'no line closes this';

/**
 * Cuts a text where Markdown reads its parts apart, so that a reply that grows at its end is read anew only there.
 * In doubt it is not cut.
 */
export function splitMarkdown(text: string): string[] {
  if (REFERENCE.test(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  let fence: string | null = null;
  let indent = '';
  for (const line of text.split('\n')) {
    const isAfterGap = block.length > 0 && !block.at(-1)!.trim();
    if (!fence && isAfterGap && line.trim() && !GOES_ON.test(line)) {
      blocks.push(block.join('\n'));
      block = [];
    }
    block.push(line);
    const [, space = '', marker] = FENCE.exec(line) ?? [];
    if (!fence && marker) [fence, indent] = [marker, space];
    // Code in a list ends with the list, closed or not.
    else if (fence && line.trim() && !line.startsWith(indent)) fence = UNCLEAR;
    else if (fence && marker?.startsWith(fence) && line.trim() === marker) fence = null;
  }
  return [...blocks, block.join('\n')];
}
