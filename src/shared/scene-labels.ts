/** The number that a writer sees for a stored position; without a position the place in a list counts. */
export function positionToNumber(position?: number | null, index?: number | null): number {
  if (Number.isFinite(position)) {
    const whole = Math.floor(position as number);
    return whole >= 1 ? whole : Math.max(1, whole + 1);
  }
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

interface LabelOptions {
  includeChapter?: boolean;
  /** How a part is called by its number. */
  nameOf?: (kind: PartKind, number: number | string) => string;
}

const englishNames = { act: 'Act', chapter: 'Chapter', scene: 'Scene' };
const englishName = (kind: PartKind, number: number | string) => `${englishNames[kind]} ${number}`;

/** As in "Chapter 2: Arrival - Scene 3". */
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

export function formatSceneLabelWithSubtitle(
  chapter: ChapterOfLabel,
  scene: SceneOfLabel,
  options?: LabelOptions,
): string {
  const subtitle = scene.subtitle?.trim();
  return formatSceneLabel(chapter, scene, options) + (subtitle ? `: ${subtitle}` : '');
}
