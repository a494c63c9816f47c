import type { TextEdit } from '../records/text-edit';
import { isSameValue } from '../same-value';
import type { DocumentNode, EditorDocument } from './document';

/**
 * A text as its difference to another one: new blocks, and ranges of blocks that both have. A page sends this instead of a
 * text of which the program has another version, because a long text takes long to send.
 */
export type ChangedBlocks = (DocumentNode | [from: number, to: number])[];

/** Compares two texts; undefined if either has no blocks at all. */
export function compareBlocks(before: unknown, now: unknown): ChangedBlocks | undefined {
  const was = (before as EditorDocument | null | undefined)?.content;
  const is = (now as EditorDocument | null | undefined)?.content;
  if (!was || !is) return undefined;
  const idOf = (block: DocumentNode | undefined) => block?.attrs?.id;
  let places: Map<unknown, number> | undefined;
  const findPlace = (id: unknown) => {
    places ??= new Map(was.map((block, index) => [idOf(block), index]));
    return places.get(id);
  };
  const changed: ChangedBlocks = [];
  let next = 0;
  for (const block of is) {
    const place = idOf(was[next]) === idOf(block) ? next : findPlace(idOf(block));
    if (place !== undefined) next = place + 1;
    const last = changed.at(-1);
    if (place === undefined || !isSameValue(was[place], block)) changed.push(block);
    else if (Array.isArray(last) && last[1] === place) last[1] = next;
    else changed.push([place, next]);
  }
  return changed;
}

export function replaceBlocks(text: unknown, changed: ChangedBlocks): EditorDocument {
  const { content = [] } = text as EditorDocument;
  const blocks = changed.flatMap((part) => (Array.isArray(part) ? content.slice(...part) : part));
  return { type: 'doc', content: blocks };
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
