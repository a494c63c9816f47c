import type { Novel } from '#shared/records/novels';

export const defaultNovelCovers = [
  './cover_1gylo41gylo41gyl.jpeg',
  './cover_axvx3baxvx3baxvx.jpeg',
  './cover_jua4zljua4zljua4.jpeg',
] as const;

/** The cover of a novel. Without one, it is a default picture that depends only on the id and so never changes. */
export function coverOf({ id, cover }: Pick<Novel, 'id'> & { cover?: string }): string {
  return cover || defaultNovelCovers[defaultCoverIndex(id)]!;
}

/** Loads the covers before the cards of the novels are rendered. */
export function fetchCovers(novels: Pick<Novel, 'id'>[]) {
  for (const novel of novels) new Image().src = coverOf(novel);
}

const defaultCoverIndex = (novelId: string): number =>
  [...novelId].reduce((sum, character) => sum + character.charCodeAt(0), 0) % defaultNovelCovers.length;
