import { readStored } from '../kit/frame/stored-state';
import { chaptersOf, type NovelStructure, scenesOf } from '../novel/novel-structure';
import type { Line, TextPlace } from './text-line';

/** Where the writer was. The browser keeps it for each novel, and for each entry of the page's history. */
export interface Place {
  line?: Line;
  caret?: TextPlace;
  /** The part of the novel that was open, such as `chapter/ID`. */
  view?: string;
}

export const placeKey = (novelOrEntry: string) => `manuscript.place:${novelOrEntry}`;
export const placeInNovel = (novelId: string): Place => readStored('localStorage', placeKey(novelId), {});

/** The space between the bars and a block that a link has opened, in pixels. */
export const spaceAbove = 40;

/** The line that an address names. It is empty for the beginning of the novel, and for a part that was deleted. */
export function lineInAddress(
  { pathname, search }: { pathname: string; search: string },
  structure: Pick<NovelStructure, 'acts'>,
): Line {
  // For example /novels/NOVEL/manuscript/chapter/CHAPTER/SCENE, or /novels/NOVEL/manuscript/scene/SCENE.
  const [, , novelId = '', , view, id, idWithin] = pathname.split('/');
  const isPart = view === 'act' || view === 'chapter';
  const query = new URLSearchParams(search);
  const blockId = query.get('nodeId');
  const named = query.get('sceneId') ?? (isPart ? idWithin : id);
  const sceneId = scenesOf(structure).find((scene) => scene.id === named)?.id;
  if (sceneId && blockId) {
    // The remembered line also has its height on the screen.
    const { line } = placeInNovel(novelId);
    return line?.blockId === blockId ? line : { sceneId, blockId, offset: spaceAbove };
  }
  if (sceneId) return { sceneId, partId: `scene-${sceneId}` };
  const parts =
    view === 'act'
      ? structure.acts
      : chaptersOf(structure).map((chapter) => ({ id: chapter.id, chapters: [chapter] }));
  const part = isPart && parts.find((each) => each.id === id);
  if (!part) return {};
  return { partId: `${view}-${id}`, sceneId: part.chapters.flatMap(({ scenes }) => scenes)[0]?.id };
}
