/*
 * Builds the attribute strings for the opening tags of acts, chapters and scenes, with each value
 * escaped by `xmlAttribute`. Acts and chapters turn a position or a ready number into optional
 * `number` and `title` attributes. Scenes first go through `titleOf`, which reduces three kinds of
 * source to one record, and that record is then written as attributes. Missing or blank optional
 * values leave out their attribute instead of writing an empty one.
 */
import { buildSceneTitleRecord, positionToNumber, type SceneTitleRecord } from '#shared/scene-labels';
import { xmlAttribute } from './elements';

type AttributeOrder = 'number-first' | 'title-first';

interface Heading {
  title?: string | null;
  /** Whether the heading counts in the numbering. */
  numerate?: boolean | null;
  order?: AttributeOrder;
}

/** The attributes of an act's or a chapter's element. */
export function buildNumberTitleAttributes({
  number,
  numerate,
  title,
  order,
}: Heading & { number?: number | null }): string[] {
  const attributes: string[] = [];
  // Only an explicit `false` hides the number, so null or undefined still counts.
  // `Number.isFinite` drops null, undefined and NaN, but keeps 0.
  if (numerate !== false && Number.isFinite(number)) attributes.push(xmlAttribute('number', number));
  if (title?.trim()) attributes.push(xmlAttribute('title', title.trim()));
  // Reversing is enough to put the title first because the list has two entries at most.
  return order === 'title-first' ? attributes.reverse() : attributes;
}

export function buildActAttributeList({ position, ...heading }: Heading & { position: number }): string[] {
  return buildNumberTitleAttributes({ ...heading, number: positionToNumber(position) });
}

export const buildChapterAttributeList = buildActAttributeList;

/** The source of a scene's title: its place in the novel, its number and subtitle, or the caller. */
type SceneTitleSource = { includeSubtitleAttr?: boolean; pointOfView?: string | null } & (
  | {
      source: 'chapter-structural';
      chapterPosition: number;
      chapterTitle?: string | null;
      scenePosition: number;
      sceneSubtitle?: string | null;
      sceneNumberOverride?: number | null;
      includeChapterTitle?: boolean;
    }
  | {
      source: 'scene-title';
      sceneNumber: number;
      subtitle?: string | null;
      mode?: 'scene-number-with-subtitle' | 'subtitle-or-number';
    }
  | { source: 'custom-title'; title: string; subtitle?: string | null; sceneNumber?: number | null }
);

type SceneTitle = Omit<SceneTitleRecord, 'number'> & { number?: number | null };

interface SceneAttributes {
  attrs: string[];
  title: string;
  subtitle?: string;
  number?: number | null;
  pointOfView?: string;
}

/** The attributes of a scene's element, and the values in them. */
export function buildSceneAttributes(scene: SceneTitleSource): SceneAttributes {
  const { title, number, subtitle, pointOfView } = titleOf(scene);
  // The title comes first and is written even when empty, unlike the attributes after it.
  const attrs = [xmlAttribute('title', title)];
  if (Number.isFinite(number)) attrs.push(xmlAttribute('number', number));
  if (scene.includeSubtitleAttr && subtitle) attrs.push(xmlAttribute('subtitle', subtitle));
  if (pointOfView?.trim()) attrs.push(xmlAttribute('pointOfView', pointOfView.trim()));
  return { attrs, title, subtitle, number, pointOfView };
}

function titleOf(scene: SceneTitleSource): SceneTitle {
  if (scene.source === 'chapter-structural') {
    return buildSceneTitleRecord({ ...scene, povName: scene.pointOfView });
  }
  // A blank subtitle must become undefined, since `??` below would keep an empty string as the
  // title.
  const subtitle = scene.subtitle?.trim() || undefined;
  const common = { subtitle, number: scene.sceneNumber, pointOfView: scene.pointOfView ?? undefined };
  if (scene.source === 'custom-title') return { ...common, title: scene.title };
  const numbered = `Scene ${scene.sceneNumber}`;
  // Without a mode, the subtitle replaces the number: scene 4 with "Arrival" is titled "Arrival",
  // and "Scene 4" without a subtitle.
  if (scene.mode !== 'scene-number-with-subtitle') return { ...common, title: subtitle ?? numbered };
  return { ...common, title: subtitle ? `${numbered}: ${subtitle}` : numbered };
}
