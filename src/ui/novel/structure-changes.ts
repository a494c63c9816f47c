import { shownTitle } from '../kit/records/default-names';
import { type Change, newRow, withFields } from '../kit/records/pending-changes';
import type { StructureAct, StructureChapter, StructureScene } from './novel-structure';

interface Parts {
  act: StructureAct;
  chapter: StructureChapter;
  scene: StructureScene;
}
export type Kind = keyof Parts;
type Part = Parts[Kind];
type Outline = Change<StructureAct[]>;

/**
 * Applies a change to each list of parts of one kind. The parent id of the list of acts is `novel`. A part in which
 * nothing changes stays the same object, so that the page does not render it again.
 */
function inLists(kind: Kind, change: <Row extends Part>(rows: Row[], parentId: string) => Row[]): Outline {
  const inChapter = (chapter: StructureChapter) => {
    const scenes = change(chapter.scenes, chapter.id);
    return hasSameItems(scenes, chapter.scenes) ? chapter : { ...chapter, scenes };
  };
  const inAct = (act: StructureAct) => {
    const chapters = kind === 'chapter' ? change(act.chapters, act.id) : act.chapters.map(inChapter);
    return hasSameItems(chapters, act.chapters) ? act : { ...act, chapters };
  };
  return (acts) => (kind === 'act' ? change(acts, 'novel') : acts.map(inAct));
}

const hasSameItems = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((item, index) => item === other[index]);

const withPositions = <Row extends Part>(rows: Row[]) =>
  rows.map((row, index) => (row.position === index + 1 ? row : { ...row, position: index + 1 }));

/** The ordered ids of the parts below each parent, by the parent's id. */
export type Orders = Record<string, readonly string[]>;

/** Gives these parents the parts in their orders, from wherever the parts were before. */
export const arranged =
  (kind: Kind, orders: Orders): Outline =>
  (acts) => {
    const arrangedIds = new Set(Object.values(orders).flat());
    const partsById = new Map<string, Part>();
    // This changes nothing. It only visits all lists, because a part may come from another parent.
    inLists(kind, (own) => {
      for (const part of own) partsById.set(part.id, part);
      return own;
    })(acts);
    return inLists(kind, <Row extends Part>(own: Row[], parentId: string) => {
      const ordered = (orders[parentId] ?? []).flatMap((id) => (partsById.get(id) as Row | undefined) ?? []);
      return withPositions([...ordered, ...own.filter(({ id }) => !arrangedIds.has(id))]);
    })(acts);
  };

/** Removes a part, by moving it to a parent that does not exist. */
export const withoutPart = (kind: Kind, id: string) => arranged(kind, { nowhere: [id] });

export const withPartFields = <Name extends Kind>(kind: Name, id: string, fields: Partial<Parts[Name]>) =>
  inLists(kind, withFields<Part>(id, fields) as <Row extends Part>(rows: Row[]) => Row[]);

/** Adds a new part at the end of its parent, with the same default values as in the program. */
export function withNewPart(kind: Kind, id: string, parentId: string): Outline {
  const row = { ...newRow(), id, numerate: true, position: 0 };
  const parts = {
    act: () => ({ ...row, novelId: parentId, title: shownTitle('act', 'Untitled Act'), chapters: [] }),
    chapter: () => ({
      ...row,
      actId: parentId,
      title: shownTitle('chapter', 'Untitled Chapter'),
      scenes: [],
    }),
    scene: () => ({ ...row, chapterId: parentId, labels: [], manuallyAddedLoreEntryIds: [] }),
  };
  const part: Part = parts[kind]();
  const parent = kind === 'act' ? 'novel' : parentId;
  return inLists(kind, <Row extends Part>(own: Row[], under: string) =>
    under !== parent || own.some((known) => known.id === id) ? own : withPositions([...own, part as Row]),
  );
}
