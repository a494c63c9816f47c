import { childNodes, type DocumentNode, type EditorDocument, isDocumentNode, isLeftOut } from './document';

/**
 * The limit for nested JSON values. Each block around a text adds two levels, and no writer needs so many. Deeper
 * values from outside are refused, because functions that read them recursively would fail.
 */
const MAX_LEVELS = 250;

export function isTooDeep(value: unknown, levels = MAX_LEVELS): boolean {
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

/**
 * Parses JSON; undefined for any other text. Values that are nested too deeply are flattened, and a document loses what
 * is no node.
 */
export function parseJson(text: string): unknown {
  try {
    const value = flatten(JSON.parse(text));
    if (isDocumentNode(value) && value.type === 'doc') keepOnlyNodes(value);
    return value;
  } catch {
    return undefined;
  }
}

/** Older versions and other programs may have left something else in a document, which no function expects there. */
function keepOnlyNodes(node: DocumentNode): void {
  if (!('content' in node)) return;
  node.content = childNodes(node);
  node.content.forEach(keepOnlyNodes);
}

/** The number of levels in which a record may contain documents. */
const RECORD_LEVELS = 20;

/**
 * Flattens values that were stored before there was a limit. A block that is nested too deeply is replaced by its
 * paragraphs.
 */
function flatten(value: unknown, levels = RECORD_LEVELS): unknown {
  if (!isTooDeep(value, MAX_LEVELS - RECORD_LEVELS + levels)) return value;
  // Only a document may be nested deeper. Any other value is damaged.
  if (levels === 0) return null;
  if (Array.isArray(value)) return value.map((part) => flatten(part, levels - 1));
  if (isDocumentNode(value) && value.type === 'doc') return { ...value, content: flattenBlocks(value) };
  const parts = Object.entries(value as object).map(([name, part]) => [name, flatten(part, levels - 1)]);
  return Object.fromEntries(parts);
}

/** Blocks are flattened from half the limit on, so that the writer can still put others around them. */
const flattenBlocks = (document: DocumentNode) =>
  childNodes(document).flatMap((block) =>
    isTooDeep(block, MAX_LEVELS / 2) ? paragraphsIn([block]) : [block],
  );

const LINES = ['paragraph', 'heading', 'horizontalRule'];

/**
 * The paragraphs inside some blocks. Those that are hidden from models stay in a hidden section. The blocks are too deep
 * for a recursive search.
 */
function paragraphsIn(blocks: DocumentNode[], isHidden = false): DocumentNode[] {
  const paragraphs: DocumentNode[] = [];
  const remaining = blocks.toReversed();
  for (let block = remaining.pop(); block; block = remaining.pop()) {
    if (!isHidden && isLeftOut(block, { excludeAiHiddenSections: true }))
      paragraphs.push({ ...block, content: paragraphsIn(childNodes(block), true) });
    else if (LINES.includes(block.type)) paragraphs.push(block);
    else for (const child of childNodes(block).reverse()) remaining.push(child);
  }
  return paragraphs;
}
