import { manuscriptFont } from '../editor/manuscript-styles';
import { fetchParts } from '../kit/frame/lazy-parts';
import { queryClient } from '../kit/frame/PageProviders';
import { dropPrerenderedPage } from '../kit/frame/prerendered-page';
import { preferencesQuery } from '../kit/records/novel-preferences';
import { isSameValue } from '../kit/records/same-value';
import { sceneAt, targetOf } from '../manuscript/scroll-to-target';
import { loreQuery } from '../novel/lore-of-novel';
import { novelQuery, outlineQuery, type StructureAct, scenesOf } from '../novel/novel-structure';
import { textsOf } from '../novel/scene-texts';

const parts = ['NovelLayout', 'ManuscriptScreen', 'LoreSidebarList'];

interface Reading {
  path: string;
  records: unknown[];
  /** The edition of the novel's `SceneTexts`. */
  edition: number;
  /** The number of writes in the program before the read. */
  writes: number;
}
/** The latest read of each novel. Several may be under way while the pointer moves over the list of novels. */
const readings = new Map<string, Reading>();

/** The path of a novel that was read before, if the program has written nothing since. */
export function unchangedPath(novelId: string, writes: number): string | undefined {
  // The data is removed after some minutes and when the language changes.
  const isKept = queryClient.getQueryData(outlineQuery(novelId).queryKey) !== undefined;
  const read = readings.get(novelId);
  return isKept && read?.writes === writes ? read.path : undefined;
}

/**
 * Reads all data that the first screen of a novel needs, so that the page is complete when it opens. If the data has
 * changed since a page of this novel was prerendered, that page is dropped.
 */
export async function readAhead(novelId: string, laterPath: Promise<string>, writes: number): Promise<void> {
  const known = readings.get(novelId);
  const [path, , ...records] = await Promise.all([
    laterPath,
    fetchParts(...parts),
    queryClient.fetchQuery(novelQuery(novelId)),
    queryClient.fetchQuery(outlineQuery(novelId)),
    queryClient.fetchQuery(preferencesQuery(novelId)),
    queryClient.fetchQuery(loreQuery(novelId)),
  ]);
  const [novel, acts, preferences] = records;
  if (!novel) return dropPrerenderedPage(novelId);
  const isKnown =
    known?.path === path && records.every((record, index) => isSameValue(record, known.records[index]));
  const edition = await readTexts(novelId, acts, path);
  if (isKnown && edition === known.edition) {
    readings.set(novelId, { ...known, writes });
    return;
  }
  // The browser would load the font only when the text is on the screen, and hide the text until then.
  await document.fonts.load(`1em ${manuscriptFont(preferences?.formatSettings ?? {})}`, novel.title);
  readings.set(novelId, { path, records, edition, writes });
  dropPrerenderedPage(novelId);
}

async function readTexts(novelId: string, acts: StructureAct[], path: string): Promise<number> {
  const texts = textsOf(novelId);
  const { pathname, search } = new URL(path, location.origin);
  await texts.readAround(scenesOf({ acts }), sceneAt({ acts }, targetOf({ pathname, search })));
  return texts.edition;
}
