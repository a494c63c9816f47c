import { manuscriptFont } from '../editor/manuscript-styles';
import { fetchParts } from '../kit/frame/lazy-parts';
import { queryClient } from '../kit/frame/PageProviders';
import { preferencesQuery } from '../kit/records/novel-preferences';
import { lineInAddress } from '../manuscript/line-in-address';
import { loreQuery } from '../novel/lore-of-novel';
import { novelQuery, outlineQuery, scenesOf } from '../novel/novel-structure';
import { textsOf } from '../novel/scene-texts';

/** Reads all data that the first screen of a novel needs, so that the page is complete when it opens. */
export async function readAhead(novelId: string, laterPath: Promise<string>): Promise<void> {
  const [path, novel, acts, preferences] = await Promise.all([
    laterPath,
    queryClient.fetchQuery(novelQuery(novelId)),
    queryClient.fetchQuery(outlineQuery(novelId)),
    queryClient.fetchQuery(preferencesQuery(novelId)),
    queryClient.fetchQuery(loreQuery(novelId)),
    fetchParts('NovelLayout', 'ManuscriptScreen', 'LoreSidebarList'),
  ]);
  const { pathname, search } = new URL(path, location.origin);
  await textsOf(novelId).readAround(
    scenesOf({ acts }),
    lineInAddress({ pathname, search }, { acts }).sceneId,
  );
  // The browser would load the font only when the text is on the screen, and hide the text until then.
  await document.fonts.load(`1em ${manuscriptFont(preferences?.formatSettings ?? {})}`, novel?.title);
}
