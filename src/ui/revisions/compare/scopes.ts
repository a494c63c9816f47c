import type { FlatNovelStructure } from './flat-structure';

/** The part of the novel that is compared. */
export interface DiffScope {
  /** "full", or its type and the id of the part, as in "scene:7". */
  id: string;
  type: 'full' | 'act' | 'chapter' | 'scene';
  partId: string;
}

const full: DiffScope = { id: 'full', type: 'full', partId: '' };
const isPart = (type: string | undefined): type is Exclude<DiffScope['type'], 'full'> =>
  type === 'act' || type === 'chapter' || type === 'scene';

export function parseDiffScope(id: string | null | undefined): DiffScope {
  const [type, partId] = (id ?? '').split(':');
  return isPart(type) && partId ? { id: `${type}:${partId}`, type, partId } : full;
}

/** The chapters and scenes in a scope: those of the draft first, then those that only the revisions have. */
export function scopeEntries(
  { type, partId }: DiffScope,
  now: FlatNovelStructure,
  revisions: readonly FlatNovelStructure[],
): { chapterIds: Set<string>; sceneIds: Set<string> } {
  const all = [now, ...revisions];
  if (type === 'scene') {
    const revision = revisions.find(({ scenes }) => scenes.has(partId));
    const chapters = [now, revision].flatMap((structure) => structure?.scenes.get(partId)?.chapterId ?? []);
    return { chapterIds: new Set(chapters), sceneIds: new Set([partId]) };
  }
  const chapters = all.flatMap((structure) => [...structure.chapters.values()]);
  const coveredChapters = chapters.filter(
    ({ id, actId }) => type === 'full' || (type === 'act' ? actId : id) === partId,
  );
  const chapterIds = new Set(coveredChapters.map(({ id }) => id));
  const scenes = all.flatMap((structure) => [...structure.scenes.values()]);
  return {
    chapterIds,
    sceneIds: new Set(scenes.filter(({ chapterId }) => chapterIds.has(chapterId)).map(({ id }) => id)),
  };
}
