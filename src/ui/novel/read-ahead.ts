import { sceneAt, targetOf } from '../manuscript/arrival';
import { forgetAhead } from '../shell/drawn-ahead';
import { preferencesQuery } from '../shell/novel-preferences';
import { queryClient } from '../shell/PageGround';
import { fetchParts } from '../shell/parts';
import { loreQuery } from './lore-of-novel';
import { novelQuery, outlineQuery, scenesOf } from './novel-structure';
import { isSameText, SceneTexts } from './scene-texts';

const parts = [
  'NovelLayout',
  'NovelEditorProvider',
  'FormatSettingsProvider',
  'ManuscriptScreen',
  'LoreSidebarList',
];

let read: { novelId: string; records: unknown[]; texts: SceneTexts } | null = null;

/** The texts of a novel that opens, with those that were read before it did. */
export const textsOf = (novelId: string | null) =>
  read?.novelId === novelId ? read.texts : new SceneTexts();

/** Once it is open: when it opens again, they are no longer the newest. */
export function forgetReadTexts() {
  read = null;
}

/**
 * Reads what a novel shows first on the page to which the way leads. Until then the writer stays where they are: no page
 * is blank for a moment. A page that was drawn of anything else is forgotten.
 */
export async function readAhead(novelId: string, way: Promise<string>): Promise<void> {
  const [path, , ...records] = await Promise.all([
    way,
    fetchParts(...parts),
    queryClient.fetchQuery(novelQuery(novelId)),
    queryClient.fetchQuery(outlineQuery(novelId)),
    queryClient.fetchQuery(preferencesQuery(novelId)),
    queryClient.fetchQuery(loreQuery(novelId)),
  ]);
  const [novel, acts] = records;
  if (!novel) return forgetAhead();
  const structure = { ...novel, acts };
  // Anew each time: the writer may have left the novel a moment ago, and their last words have just been saved.
  const texts = new SceneTexts();
  const { pathname, search } = new URL(path, location.origin);
  await texts.readAround(scenesOf(structure), sceneAt(structure, targetOf({ pathname, search })));
  const isKnown =
    read?.novelId === novelId &&
    records.every((record, index) => isSameText(record, read?.records[index])) &&
    texts.isLike(read.texts);
  if (isKnown) return;
  read = { novelId, records, texts };
  forgetAhead();
}
