/** The displayed number for a stored position. Without a position, the index in the list counts. */
export function positionToNumber(position?: number | null, index?: number | null): number {
  // NaN and the infinities count as missing, like null. Positions 0 and 1 both give 1, since no
  // number below 1 is shown.
  if (Number.isFinite(position)) return Math.max(1, Math.floor(position as number));
  return Number.isFinite(index) ? Math.max(1, Math.floor(index as number) + 1) : 1;
}

interface ChapterOfLabel {
  position?: number | null;
  title?: string | null;
}

interface SceneOfLabel {
  number: number | string;
  subtitle?: string | null;
}

export type PartKind = 'act' | 'chapter' | 'scene';

/**
 * A missing or undefined option takes its default in `formatSceneLabel`: the chapter is included
 * and the names are English.
 */
interface LabelOptions {
  includeChapter?: boolean;
  /** Names a part by its number, in the language of the page. */
  nameOf?: (kind: PartKind, number: number | string) => string;
}

const englishNames = { act: 'Act', chapter: 'Chapter', scene: 'Scene' };
const englishName = (kind: PartKind, number: number | string) => `${englishNames[kind]} ${number}`;

/** Formats a title such as "Chapter 2: Arrival - Scene 3". */
export function formatSceneLabel(
  chapter: ChapterOfLabel,
  scene: SceneOfLabel,
  { includeChapter = true, nameOf = englishName }: LabelOptions = {},
): string {
  const label = nameOf('scene', scene.number);
  if (!includeChapter) return label;
  const title = chapter.title ? `: ${chapter.title}` : '';
  return `${nameOf('chapter', positionToNumber(chapter.position))}${title} - ${label}`;
}

/**
 * The subtitle is trimmed before it is tested, so one of spaces adds no colon.
 */
export function formatSceneLabelWithSubtitle(
  chapter: ChapterOfLabel,
  scene: SceneOfLabel,
  options?: LabelOptions,
): string {
  const subtitle = scene.subtitle?.trim();
  return formatSceneLabel(chapter, scene, options) + (subtitle ? `: ${subtitle}` : '');
}

interface PlacedScene {
  id: string;
  position?: number | null;
}

export type SceneNumbers = ReadonlyMap<string, number>;

/** Numbers scenes without gaps by their positions. Scenes without a position come last. */
export function buildSceneNumbers(scenes: readonly PlacedScene[]): SceneNumbers {
  // Infinity sorts after every finite position, which puts scenes without a position at the end.
  const positionOf = ({ position }: PlacedScene) =>
    Number.isFinite(position) ? (position as number) : Infinity;
  const inOrder = scenes.toSorted((a, b) => {
    const [first, second] = [positionOf(a), positionOf(b)];
    // Two missing positions are equal here and go on to the ids. Subtracting them instead would
    // give NaN, which is no usable order.
    if (first !== second) return first < second ? -1 : 1;
    // The ids decide between equal positions, so the numbers do not depend on the order in which
    // the scenes arrive.
    return a.id < b.id ? -1 : 1;
  });
  // The rank replaces the position: scenes at 2, 5 and 9 get 1, 2 and 3.
  return new Map(inOrder.map(({ id }, index) => [id, index + 1]));
}

/**
 * Groups the scenes by chapter and numbers each group on its own, so every chapter starts at 1.
 * Scenes without a chapter get no number, and a chapter without scenes has no entry.
 */
export function buildSceneNumbersByChapter(
  scenes: readonly (PlacedScene & { chapterId?: string | null })[],
): ReadonlyMap<string, SceneNumbers> {
  const chapters = new Map<string, PlacedScene[]>();
  for (const scene of scenes) {
    if (!scene.chapterId) continue;
    const siblings = chapters.get(scene.chapterId);
    if (siblings) siblings.push(scene);
    else chapters.set(scene.chapterId, [scene]);
  }
  return new Map(Array.from(chapters, ([id, siblings]) => [id, buildSceneNumbers(siblings)]));
}

export function resolveSceneNumber(
  sceneId: string | null | undefined,
  numbers: SceneNumbers | null | undefined,
  position?: number | null,
): number {
  // Numbers from `buildSceneNumbers` start at 1, so `||` falls back only when the id is empty or
  // not in the map.
  return (sceneId && numbers?.get(sceneId)) || positionToNumber(position);
}

interface SceneOfTitle {
  chapterPosition?: number | null;
  chapterTitle?: string | null;
  scenePosition?: number | null;
  sceneSubtitle?: string | null;
  povName?: string | null;
  /** The number of the scene, if it differs from its position. */
  sceneNumberOverride?: number | null;
  /**
   * Undefined counts as true, because it is passed on as `includeChapter`, whose default then
   * applies.
   */
  includeChapterTitle?: boolean;
}

export interface SceneTitleRecord {
  /** The full title, such as "Chapter 2: The Storm - Scene 3: Arrival". */
  title: string;
  number: number;
  subtitle?: string;
  pointOfView?: string;
}

export function buildSceneTitleRecord(scene: SceneOfTitle): SceneTitleRecord {
  // An override is used exactly as given, without rounding or the minimum of 1. Only null and
  // undefined lead to the position.
  const number = scene.sceneNumberOverride ?? positionToNumber(scene.scenePosition);
  const subtitle = scene.sceneSubtitle?.trim();
  const title = formatSceneLabelWithSubtitle(
    { position: scene.chapterPosition, title: scene.chapterTitle },
    { number, subtitle },
    { includeChapter: scene.includeChapterTitle },
  );
  // An empty subtitle or name leaves its key out completely, since spreading an empty string or
  // undefined adds nothing.
  return {
    title,
    number,
    ...(subtitle && { subtitle }),
    ...(scene.povName && { pointOfView: scene.povName }),
  };
}
