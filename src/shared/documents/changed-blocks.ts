import type { TextEdit } from '../records/text-edit';
import { isSameValue } from '../same-value';
import type { DocumentNode, EditorDocument } from './document';

/**
 * The difference between two texts: these blocks replace the blocks `from` to `to` of the first one. A page sends this
 * instead of a text of which the program has another version, because a long text takes long to send.
 */
export interface ChangedBlocks {
  from: number;
  to: number;
  blocks: DocumentNode[];
}

/** Compares two texts; undefined if either has no blocks at all. */
export function compareBlocks(before: unknown, now: unknown): ChangedBlocks | undefined {
  const was = (before as EditorDocument | null | undefined)?.content;
  const is = (now as EditorDocument | null | undefined)?.content;
  if (!was || !is) return undefined;
  let from = 0;
  while (from < Math.min(was.length, is.length) && isSameValue(was[from], is[from])) from += 1;
  let [to, newTo] = [was.length, is.length];
  while (to > from && newTo > from && isSameValue(was[to - 1], is[newTo - 1])) {
    to -= 1;
    newTo -= 1;
  }
  return { from, to, blocks: is.slice(from, newTo) };
}

export function replaceBlocks(text: unknown, { from, to, blocks }: ChangedBlocks): EditorDocument {
  const { content = [] } = text as EditorDocument;
  return { type: 'doc', content: content.toSpliced(from, to - from, ...blocks) };
}

/** A change of a record with its text. */
export interface TextUpdate {
  content?: unknown;
  edit?: TextEdit;
}

export function packKnownText<Update extends TextUpdate>(update: Update): Update {
  const { content, edit } = update;
  const knownBlocks = compareBlocks(content, edit?.known);
  return knownBlocks ? { ...update, edit: { ...edit, known: undefined, knownBlocks } } : update;
}

export function unpackKnownText<Update extends TextUpdate>(update: Update): Update {
  const { knownBlocks, ...edit } = update.edit ?? {};
  if (!knownBlocks) return update;
  return { ...update, edit: { ...edit, known: replaceBlocks(update.content, knownBlocks) } };
}
