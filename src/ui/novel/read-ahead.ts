import { manuscriptFont } from '../editor/manuscript-styles';
import { fetchParts } from '../kit/frame/lazy-parts';
import { queryClient } from '../kit/frame/PageGround';
import { dropPrerenderedPage } from '../kit/frame/prerendered-page';
import { preferencesQuery } from '../kit/records/novel-preferences';
import { isSameValue } from '../kit/records/same-value';
import { sceneAt, targetOf } from '../manuscript/scroll-to-target';
import { loreQuery } from './lore-of-novel';
import { novelQuery, outlineQuery, type StructureAct, scenesOf } from './novel-structure';
import { textsOf } from './scene-texts';

const parts = [
  'NovelLayout',
  'NovelEditorProvider',
  'FormatSettingsProvider',
  'ManuscriptScreen',
  'LoreSidebarList',
];

interface Reading {
  path: string;
  records: unknown[];
  /** Of the novel's texts. */
  edition: number;
  /** How much the program had written before. */
  writes: number;
}
/** The last one of each novel: while the pointer wanders over the shelf, several are read at a time. */
const readings = new Map<string, Reading>();

/** The way into a novel that was read before, when nothing at all has been written since. */
export function unchangedWay(novelId: string, writes: number): string | undefined {
  // After some minutes, or in another language, there is nothing to show yet.
  const isKept = queryClient.getQueryData(outlineQuery(novelId).queryKey) !== undefined;
  const read = readings.get(novelId);
  return isKept && read?.writes === writes ? read.path : undefined;
}

/**
 * Reads what a novel shows first on the page to which the way leads. Until then the writer stays where they are: no
 * page is blank for a moment. A page of the novel that was drawn of anything else is forgotten.
 */
export async function readAhead(novelId: string, way: Promise<string>, writes: number): Promise<void> {
  const known = readings.get(novelId);
  const [path, , ...records] = await Promise.all([
    way,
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
  // The browser fetches a font when a text on the screen needs it, and until then shows no letter.
  await document.fonts.load(`1em ${manuscriptFont(preferences?.formatSettings ?? {})}`, novel.title);
  readings.set(novelId, { path, records, edition, writes });
  dropPrerenderedPage(novelId);
}

/** Answers their edition. */
async function readTexts(novelId: string, acts: StructureAct[], path: string): Promise<number> {
  const texts = textsOf(novelId);
  const { pathname, search } = new URL(path, location.origin);
  await texts.readAround(scenesOf({ acts }), sceneAt({ acts }, targetOf({ pathname, search })));
  return texts.edition;
}
