/*
 * Finds the parts of the novel that a chat tool may work on, and turns missing ones into errors
 * that the model can read. Lookups by id are limited to visible parts of the current novel, so an
 * id from another novel counts as missing. The editing tools can then use the list and order
 * helpers to work out new positions, or have a first act and chapter created when a call names
 * none.
 */
import { and, eq } from 'drizzle-orm';
import { StructureMode } from '#shared/records/novels';
import { same } from '../../../records/patches';
import { actsTable, chaptersTable, novelsTable } from '../../../storage/schema';
import { actLevel, chapterLevel, sceneLevel, visibleIds, visibleUnder } from '../../../story/positions';
import { readVisibleScenes } from '../../../story/structure';
import type { EditingCall, ToolCall } from '../tool';

/**
 * Throws for a novel that is missing or not active, so callers need no check of their own.
 */
export function findActiveNovel({ db, novelId }: ToolCall) {
  const novel = db
    .select()
    .from(novelsTable)
    .where(and(eq(novelsTable.id, novelId), eq(novelsTable.state, 'active')))
    .get();
  if (!novel) throw new Error('Active novel not found for chat tool execution.');
  return { ...novel, structureMode: normalizeStructureMode(novel.structureMode) };
}

export function getActiveStructureMode(call: ToolCall): StructureMode {
  return findActiveNovel(call).structureMode;
}

function normalizeStructureMode(stored: unknown): StructureMode {
  // A stored value that is not a known mode becomes the full mode with acts, chapters and scenes,
  // and does not throw.
  return StructureMode.catch('acts_chapters_scenes').parse(stored);
}

export function requireStructureMode(call: ToolCall, allowed: StructureMode[], errorMessage: string): void {
  if (!allowed.includes(getActiveStructureMode(call))) throw new Error(errorMessage);
}

// These functions only find active parts of the novel. All others count as missing.

export function findActiveAct({ db, novelId }: ToolCall, id: string) {
  const act = db
    .select()
    .from(actsTable)
    .where(and(eq(actsTable.id, id), visibleUnder(actLevel, novelId)))
    .get();
  return act ?? notFound('Act', id);
}

export function findActiveChapter({ db, novelId }: ToolCall, id: string) {
  // A chapter row only names its act, so the join is needed to reach the novel. The chapter must
  // be active itself, and its act must be visible too.
  const found = db
    .select({ chapter: chaptersTable })
    .from(chaptersTable)
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(and(eq(chaptersTable.id, id), eq(chaptersTable.state, 'active'), visibleUnder(actLevel, novelId)))
    .get();
  return found?.chapter ?? notFound('Chapter', id);
}

/**
 * Ids that are unknown, not visible or from another novel are left out without an error. Callers
 * that need every scene have to compare.
 */
export const findActiveScenes = ({ db, novelId }: ToolCall, ids: string[]) =>
  readVisibleScenes(db, ids).filter(({ act }) => act.novelId === novelId);

export function findActiveScene(call: ToolCall, id: string) {
  return findActiveScenes(call, [id])[0]?.scene ?? notFound('Scene', id);
}

/** Returns the chapter id of each scene. */
export function findChaptersOfScenes(call: ToolCall, ids: string[]): Map<string, string> {
  const chapters = new Map(findActiveScenes(call, ids).map(({ scene, chapter }) => [scene.id, chapter.id]));
  // The error names the first id, in the order of the request, that was not found.
  const missingId = ids.find((id) => !chapters.has(id));
  return missingId === undefined ? chapters : notFound('Scene', missingId);
}

/**
 * The return type `never` lets callers write `?? notFound(...)` and keep the type of the found
 * row.
 */
function notFound(kind: string, id: string): never {
  throw new Error(`${kind} "${id}" not found in the active novel.`);
}

export const listActiveActs = ({ db, novelId }: ToolCall) => visibleIds(db, actLevel, novelId);
/**
 * This list and the next do not check that the parent belongs to the novel. Look the parent up
 * first if its id comes from a model.
 */
export const listActiveChapters = ({ db }: ToolCall, actId: string) => visibleIds(db, chapterLevel, actId);
export const listActiveScenes = ({ db }: ToolCall, chapterId: string) =>
  visibleIds(db, sceneLevel, chapterId);

/** Returns the first act, for calls that name none. Creates it in an empty novel. */
export function ensureFirstAct(call: EditingCall): string {
  const [first] = listActiveActs(call);
  const values = { novelId: call.novelId, title: 'Untitled Act', numerate: true };
  return first ?? call.acts.create(values, call.options).id;
}

/**
 * In an empty novel this creates two records, the act and then the chapter in it.
 */
export function ensureFirstChapter(call: EditingCall): string {
  const actId = ensureFirstAct(call);
  const [first] = listActiveChapters(call, actId);
  const values = { actId, title: 'Untitled Chapter', numerate: true };
  return first ?? call.chapters.create(values, call.options).id;
}

/** Throws unless the new order contains every existing id exactly once. */
export function requireWholeOrder(order: string[], existing: string[], errorMessage: string): void {
  // Sorting copies leaves both arguments unchanged. Comparing whole lists also catches duplicates:
  // ['act', 'act'] does not match ['act'].
  if (!same(order.toSorted(), existing.toSorted())) throw new Error(errorMessage);
}

/** Inserts the id at the index, or at the end without one. */
export function insertAt(ids: string[], id: string, index: number | null | undefined): string[] {
  // An index past the end appends: 99 in a list of two gives the third place. A negative index
  // would count from the end. The id must not be in the list already, or it would appear twice.
  return ids.toSpliced(index ?? ids.length, 0, id);
}
