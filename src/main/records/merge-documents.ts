import { withBlockIds } from '#shared/documents/block-ids';
import { type EditorKind, editorSchemas } from '#shared/documents/editor-schema';
import { type EditorDocument, toEditorDocument } from '#shared/documents/index';
import { linesToInline, paragraph } from '#shared/documents/plain-text';
import { mergeTexts } from '#shared/documents/three-way-merge';
import type { TextEdit } from '#shared/records/text-edit';
import { same } from './patches';

type Text = EditorDocument | null | undefined;

/**
 * Merges the changes between a known and a changed text into another text. Returns null as the text if nothing was
 * merged. `isWhole` is false if some of the changes do not fit.
 */
export function mergeIntoText(
  kind: EditorKind,
  text: Text,
  [known, changed]: readonly [Text, Text],
): { text: EditorDocument | null; isWhole: boolean } {
  const schema = editorSchemas[kind];
  const read = (document: Text) => {
    if (!document?.content?.length) return schema.topNodeType.createAndFill()!;
    const node = schema.nodeFromJSON(document);
    node.check();
    return node;
  };
  try {
    const own = read(text);
    const merged = mergeTexts([read(withBlockIds(known)), own, read(changed)]);
    const isChanged = merged.text && !merged.text.eq(own);
    return { ...merged, text: isChanged ? (merged.text!.toJSON() as EditorDocument) : null };
  } catch {
    // The text is damaged, so that no editor could open it.
    return { text: null, isWhole: false };
  }
}

interface OwnText extends Pick<TextEdit, 'known' | 'isAhead'> {
  /** Called if some changes of others do not fit. */
  onDisplaced?: () => void;
}

/**
 * Merges the writer's texts with the changes that others have stored since. `own` is a document, a list of short texts,
 * or an object of these.
 */
export function mergeWithStored<Own>(own: Own, options: OwnText, stored: unknown): Own;
export function mergeWithStored(own: unknown, options: OwnText, stored: unknown): unknown {
  const { known, isAhead, onDisplaced } = options;
  // Undefined values were not sent or not known. If others have emptied the text, the writer's stays whole.
  if (own === undefined || known === undefined || !stored) return own;
  // Nobody else has changed the text, or both authors have changed it alike.
  if (same(known, stored) || same(own, stored)) return own;
  if (Array.isArray(own) && Array.isArray(known) && Array.isArray(stored)) {
    if (isAhead) refuseAhead();
    return mergeLists(own, known, stored);
  }
  const form = own ?? stored;
  if (typeof form === 'object' && !isDocument(form)) {
    const partOf = (value: unknown, name: string) =>
      value ? (value as Record<string, unknown>)[name] : null;
    const merge = (name: string) =>
      mergeWithStored(partOf(own, name), { ...options, known: partOf(known, name) }, partOf(stored, name));
    const merged = Object.fromEntries(Object.keys(form).map((name) => [name, merge(name)]));
    // A detail that the writer has emptied is stored as null, unless it contains new words of others.
    return own || Object.values(merged).some(Boolean) ? merged : null;
  }
  if (isAhead) refuseAhead();
  const change = [toEditorDocument(known), toEditorDocument(stored)] as const;
  const { text: merged, isWhole } = mergeIntoText('plain', toEditorDocument(own), change);
  if (!isWhole) onDisplaced?.();
  if (!merged) return own;
  return typeof form === 'string' ? JSON.stringify(merged) : merged;
}

/** Merges plain texts in the same way. All spaces and empty lines stay, because the writer may go on behind them. */
export function mergePlainText(own: string, { known, ...options }: OwnText, stored: string | null): string {
  if (known === undefined || !stored) return own;
  const read = (text: unknown) => {
    const lines = String(text ?? '').split('\n');
    return { type: 'doc', content: lines.map((line) => paragraph(linesToInline([line]))) };
  };
  const merged = mergeWithStored(read(own), { ...options, known: read(known) }, read(stored));
  return merged.content.map(({ content = [] }) => content.map(({ text }) => text).join('')).join('\n');
}

/** The additions of others come first, because the writer may still be typing the last item. */
function mergeLists(own: unknown[], known: unknown[], stored: unknown[]): unknown[] {
  const added = stored.filter((item) => !known.includes(item) && !own.includes(item));
  const isRemoved = (item: unknown) => known.includes(item) && !stored.includes(item);
  return [...added, ...own.filter((item) => !isRemoved(item))];
}

/**
 * Refuses a text whose previous save may have failed. A merge would take the words of that save for words that another
 * author has removed. The page sends the text again when it knows how that save ended.
 */
export function refuseAhead(): never {
  throw new Error('The text was changed during the last save.');
}

/** Merges stored columns in the same way. Columns without a document keep the writer's value. */
export function mergeColumns(own: unknown, known: unknown, stored: unknown): unknown {
  if (![own, known, stored].every(holdsDocument)) return own;
  const [ownValue, knownValue, storedValue] = [own, known, stored].map((json) => JSON.parse(json as string));
  return JSON.stringify(mergeWithStored(ownValue, { known: knownValue }, storedValue));
}

/** Whether a column contains a document, also as a JSON string within other JSON. */
export const holdsDocument = (value: unknown) =>
  typeof value === 'string' && /^\{.*"type\\?":\\?"doc/.test(value);

const isDocument = (value: object) => 'type' in value && value.type === 'doc';
