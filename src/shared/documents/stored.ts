import { childNodes, type DocumentNode, type EditorDocument, isDocumentNode, isLeftOut } from './document';

/**
 * In levels of JSON; each block around a text takes two. No writer gets there. Whatever comes from outside is refused
 * beyond it, for all that reads a text goes down level by level, and breaks off far below.
 */
const DEEPEST = 250;

export function isTooDeep(value: unknown, levels = DEEPEST): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((part) => isTooDeep(part, levels - 1));
}

export function refuseTooDeep(value: unknown): void {
  if (isTooDeep(value)) throw new Error('This is nested too deeply to be kept.');
}

export function parseEditorDocument(value: unknown): EditorDocument | null {
  const parsed = typeof value === 'string' ? parseJson(value) : value;
  return isDocumentNode(parsed) && parsed.type === 'doc' ? (parsed as EditorDocument) : null;
}

/** The value of a JSON text; undefined for any other text. */
export function parseJson(text: string): unknown {
  try {
    return flatten(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** Records hold their documents no further down. */
const RECORD_LEVELS = 20;

/** What was stored before there was a bound. Of a block that nests too deeply the paragraphs stay. */
function flatten(value: unknown, levels = RECORD_LEVELS): unknown {
  if (!isTooDeep(value, DEEPEST - RECORD_LEVELS + levels)) return value;
  if (levels === 0) return null;
  if (Array.isArray(value)) return value.map((part) => flatten(part, levels - 1));
  if (isDocumentNode(value) && value.type === 'doc') return { ...value, content: flattenBlocks(value) };
  const parts = Object.entries(value as object).map(([name, part]) => [name, flatten(part, levels - 1)]);
  return Object.fromEntries(parts);
}

const flattenBlocks = (document: DocumentNode) =>
  childNodes(document).flatMap((block) => (isTooDeep(block, DEEPEST / 2) ? paragraphsIn([block]) : [block]));

const LINES = ['paragraph', 'heading', 'horizontalRule'];

/** What is hidden from models stays in a hidden section. */
function paragraphsIn(blocks: DocumentNode[], isHidden = false): DocumentNode[] {
  const found: DocumentNode[] = [];
  const open = blocks.toReversed();
  for (let block = open.pop(); block; block = open.pop()) {
    if (!isHidden && isLeftOut(block, { excludeAiHiddenSections: true }))
      found.push({ ...block, content: paragraphsIn(childNodes(block), true) });
    else if (LINES.includes(block.type)) found.push(block);
    else for (const child of childNodes(block).reverse()) open.push(child);
  }
  return found;
}
