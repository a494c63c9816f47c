import { manuscriptFont } from '../editor/manuscript-styles';
import { forgetAhead } from '../kit/drawn-ahead';
import { preferencesQuery } from '../kit/novel-preferences';
import { queryClient } from '../kit/PageGround';
import { fetchParts } from '../kit/parts';
import { isSameValue } from '../kit/same-value';
import { sceneAt, targetOf } from '../manuscript/arrival';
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
  novelId: string;
  path: string;
  records: unknown[];
  /** Of the novel's texts. */
  edition: number;
  /** How much the program had written before. */
  writes: number;
}
let read: Reading | null = null;

/** The way into a novel that was read before, when nothing at all has been written since. */
export function unchangedWay(novelId: string, writes: number): string | undefined {
  // After some minutes, or in another language, there is nothing to show yet.
  const isKept = queryClient.getQueryData(outlineQuery(novelId).queryKey) !== undefined;
  return isKept && read?.novelId === novelId && read.writes === writes ? read.path : undefined;
}

/**
 * Reads what a novel shows first on the page to which the way leads. Until then the writer stays where they are: no page
 * is blank for a moment. A page that was drawn of anything else is forgotten.
 */
export async function readAhead(novelId: string, way: Promise<string>, writes: number): Promise<void> {
  const known = read?.novelId === novelId ? read : null;
  const [path, , ...records] = await Promise.all([
    way,
    fetchParts(...parts),
    queryClient.fetchQuery(novelQuery(novelId)),
    queryClient.fetchQuery(outlineQuery(novelId)),
    queryClient.fetchQuery(preferencesQuery(novelId)),
    queryClient.fetchQuery(loreQuery(novelId)),
  ]);
  const [novel, acts, preferences] = records;
  if (!novel) return forgetAhead();
  const isKnown =
    known?.path === path && records.every((record, index) => isSameValue(record, known.records[index]));
  const edition = await readTexts(novelId, acts, path);
  if (isKnown && edition === known.edition) {
    // Another novel may have been read meanwhile.
    read = { ...known, writes };
    return;
  }
  // The browser fetches a font when a text on the screen needs it, and until then shows no letter.
  await document.fonts.load(`1em ${manuscriptFont(preferences?.formatSettings ?? {})}`, novel.title);
  read = { novelId, path, records, edition, writes };
  forgetAhead();
}

/** Answers their edition. */
async function readTexts(novelId: string, acts: StructureAct[], path: string): Promise<number> {
  const texts = textsOf(novelId);
  const { pathname, search } = new URL(path, location.origin);
  await texts.readAround(scenesOf({ acts }), sceneAt({ acts }, targetOf({ pathname, search })));
  return texts.edition;
}
