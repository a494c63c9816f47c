import type { Novel } from '#shared/records/novels';

export const defaultNovelCovers = [
  './cover_1gylo41gylo41gyl.jpeg',
  './cover_axvx3baxvx3baxvx.jpeg',
  './cover_jua4zljua4zljua4.jpeg',
] as const;

/** A novel without a cover keeps the same picture for ever. */
export function coverOf({ id, cover }: Pick<Novel, 'id'> & { cover?: string }): string {
  return cover || defaultNovelCovers[defaultCoverIndex(id)]!;
}

/** Fetches the covers while the cards are still being made. */
export function fetchCovers(novels: Pick<Novel, 'id'>[]) {
  for (const novel of novels) new Image().src = coverOf(novel);
}

export function defaultCoverIndex(novelId: string): number {
  let sum = 0;
  for (let index = 0; index < novelId.length; index += 1) sum += novelId.charCodeAt(index);
  return sum % defaultNovelCovers.length;
}
