import { sceneAt, targetOf } from '../manuscript/arrival';
import { preferencesQuery } from '../shell/novel-preferences';
import { queryClient } from '../shell/PageGround';
import { fetchParts } from '../shell/parts';
import { loreQuery } from './lore-of-novel';
import { novelQuery, outlineQuery, scenesOf } from './novel-structure';
import { SceneTexts } from './scene-texts';

const parts = [
  'NovelLayout',
  'NovelEditorProvider',
  'FormatSettingsProvider',
  'ManuscriptScreen',
  'LoreSidebarList',
];

let read: { novelId: string; texts: SceneTexts } | null = null;

/** The texts of a novel that opens, with those that were read before it did. */
export const textsOf = (novelId: string | null) =>
  read?.novelId === novelId ? read.texts : new SceneTexts();

/** Once it is open: when it opens again, they are no longer the newest. */
export function forgetReadTexts() {
  read = null;
}

/** Reads what a novel shows first. Until then the writer stays where they are: no page is blank for a moment. */
export async function readAhead(novelId: string, path: string): Promise<void> {
  const [novel, acts] = await Promise.all([
    queryClient.fetchQuery(novelQuery(novelId)),
    queryClient.fetchQuery(outlineQuery(novelId)),
    queryClient.fetchQuery(preferencesQuery(novelId)),
    queryClient.fetchQuery(loreQuery(novelId)),
    fetchParts(...parts),
  ]);
  if (!novel) return;
  const structure = { ...novel, acts };
  // Anew each time: the writer may have left the novel a moment ago, and their last words have just been saved.
  const texts = new SceneTexts();
  read = { novelId, texts };
  const { pathname, search } = new URL(path, location.origin);
  await texts.readAround(scenesOf(structure), sceneAt(structure, targetOf({ pathname, search })));
}
