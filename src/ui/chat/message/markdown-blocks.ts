const FENCE = /^(\s*)(`{3,}(?=[^`]*$)|~{3,})/;
const REFERENCE = /^ {0,3}\[[^\]\n]+\]:/m;
/** Matches a line that may belong to the previous block even after an empty line, such as a list item. */
const MAY_CONTINUE = /^(?:\s|(?:[-+*]|\d+[.)])(?:\s|$))/;
const NEVER_CLOSED = 'no line closes this';

/**
 * Splits Markdown into blocks that can be rendered separately. While a reply grows, only its last block is rendered
 * again. Where a split might change the result, the text is not split.
 */
export function splitMarkdown(text: string): string[] {
  if (REFERENCE.test(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  let fence: string | null = null;
  let indent = '';
  for (const line of text.split('\n')) {
    const isAfterGap = block.length > 0 && !block.at(-1)!.trim();
    if (!fence && isAfterGap && line.trim() && !MAY_CONTINUE.test(line)) {
      blocks.push(block.join('\n'));
      block = [];
    }
    block.push(line);
    const [, space = '', marker] = FENCE.exec(line) ?? [];
    if (!fence && marker) [fence, indent] = [marker, space];
    // A list item that ends inside a code block also ends the code. The rest is not split then.
    else if (fence && line.trim() && !line.startsWith(indent)) fence = NEVER_CLOSED;
    else if (fence && marker?.startsWith(fence) && line.trim() === marker) fence = null;
  }
  return [...blocks, block.join('\n')];
}
