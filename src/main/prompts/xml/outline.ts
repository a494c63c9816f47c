/*
 * Turns acts, chapters and scenes into an XML outline of a novel, in two steps. `buildOutlineTree`
 * first numbers the scenes, filters them, resolves their titles and points of view, and drops
 * headings left empty. `renderOutlineXml` then writes that tree as indented lines, with the levels
 * that the structure mode asks for. Rows of a query can be grouped to the same source tree
 * beforehand. Both steps read the same options, and the structure mode matters to both, as it also
 * decides how scenes are numbered and titled.
 */
import { effectivePov, resolvePointOfViewName, type StoredPointOfView } from '#shared/point-of-view';
import type { StructureMode } from '#shared/records/novels';
import {
  buildSceneNumbers,
  formatSceneLabelWithSubtitle,
  positionToNumber,
  resolveSceneNumber,
  type SceneNumbers,
} from '#shared/scene-labels';
import { buildNumberTitleAttributes, buildSceneAttributes } from './attributes';

interface SourceHeading {
  id: string;
  position: number;
  title?: string | null;
  numerate?: boolean | null;
}

interface OutlineSourceAct extends SourceHeading {
  chapters: OutlineSourceChapter[];
}

interface OutlineSourceChapter extends SourceHeading {
  scenes: OutlineSourceScene[];
}

interface OutlineSourceScene {
  id: string;
  position: number;
  subtitle?: string | null;
  summary?: string | null;
  pov?: StoredPointOfView | null;
  includeInContext?: boolean | null;
}

interface OutlineHeading {
  number?: number;
  title?: string;
  numerate?: boolean | null;
}

interface OutlineAct extends OutlineHeading {
  chapters: OutlineChapter[];
}

interface OutlineChapter extends OutlineHeading {
  scenes: OutlineScene[];
}

/**
 * A scene ready for rendering: its title already contains the number and, outside `scenes_only`,
 * the chapter. Blank texts have become undefined.
 */
interface OutlineScene {
  number: number;
  title: string;
  subtitle?: string;
  summary?: string;
  pointOfView?: string;
}

/** The choice of scenes and headings. */
interface OutlineFilter {
  /** Without this set, all scenes are included. */
  includedSceneIds?: ReadonlySet<string>;
  /** Leaves out scenes that the writer has excluded from the context. */
  includeInContext?: boolean;
  /**
   * Leaves out scenes whose summary is missing or blank.
   */
  requireSummary?: boolean;
  /**
   * Applies after chapters are dropped, so it also keeps an act that has lost all its chapters to
   * the filter.
   */
  includeEmptyActs?: boolean;
  includeEmptyChapters?: boolean;
}

/** The format of the outline's XML. */
interface OutlineFormat {
  rootTagName?: string;
  /** The levels that are written. The tree always has all three. */
  structureMode?: StructureMode;
  includeSceneSubtitleAttr?: boolean;
  includeScenePointOfViewAttr?: boolean;
}

export interface OutlineOptions extends OutlineFilter, OutlineFormat {
  /**
   * Supplies the names for points of view that refer to a character by id.
   */
  loreEntries?: readonly { id?: string | null; name?: string | null }[];
  /**
   * Passed to `effectivePov` along with the scene's own point of view.
   */
  defaultPov?: StoredPointOfView | null;
}

/**
 * Works from the scenes upwards: scenes are filtered first, then chapters without scenes go, then
 * acts without chapters. The order matters, because an act counts as empty only once its chapters
 * have been judged.
 */
function buildOutlineTree(acts: readonly OutlineSourceAct[], options: OutlineOptions = {}): OutlineAct[] {
  const names = namesOf(options.loreEntries ?? []);
  // Set only for `scenes_only`. Its presence also tells `outlineScene` to leave the chapter out of
  // the titles, since numbers that run through the novel do not belong to a chapter.
  const wholeNovel = options.structureMode === 'scenes_only' ? numberAllScenes(acts) : undefined;

  const outlineScene = (chapter: OutlineSourceChapter, scene: OutlineSourceScene, numbers: SceneNumbers) => {
    const number = resolveSceneNumber(scene.id, numbers, scene.position);
    const subtitle = scene.subtitle?.trim() || undefined;
    return {
      number,
      title: formatSceneLabelWithSubtitle(
        { position: chapter.position, title: chapter.title?.trim() },
        { number, subtitle },
        { includeChapter: !wholeNovel },
      ),
      subtitle,
      summary: scene.summary?.trim() || undefined,
      pointOfView: resolvePointOfViewName(effectivePov(scene.pov, options.defaultPov), names),
    };
  };
  const outlineChapter = (chapter: OutlineSourceChapter): OutlineChapter => {
    // Numbers come from all scenes of the chapter, before the filter below. Leaving out the first
    // of three scenes therefore gives 2 and 3, not 1 and 2, and the labels still match the novel.
    const numbers = wholeNovel ?? buildSceneNumbers(chapter.scenes);
    // `filter` and `map` create new arrays, so sorting does not reorder the caller's scenes.
    const scenes = chapter.scenes
      .filter((scene) => isIncluded(scene, options))
      .map((scene) => outlineScene(chapter, scene, numbers))
      .sort((a, b) => a.number - b.number);
    return { ...outlineHeading(chapter), scenes };
  };
  return acts
    .map((act) => {
      const chapters = act.chapters.map(outlineChapter);
      return {
        ...outlineHeading(act),
        chapters: chapters.filter(({ scenes }) => scenes.length || options.includeEmptyChapters),
      };
    })
    .filter(({ chapters }) => chapters.length || options.includeEmptyActs);
}

/**
 * Entries without an id or with a blank name are skipped. If an id occurs twice, the later name
 * wins.
 */
function namesOf(entries: NonNullable<OutlineOptions['loreEntries']>): ReadonlyMap<string, string> {
  const names = new Map<string, string>();
  for (const { id, name } of entries) if (id && name?.trim()) names.set(id, name.trim());
  return names;
}

/** Numbers all scenes of the novel in one sequence, for novels without chapters. */
function numberAllScenes(acts: readonly OutlineSourceAct[]): SceneNumbers {
  const numbers = new Map<string, number>();
  for (const { chapters } of acts)
    for (const { scenes } of chapters)
      for (const { id } of scenes) if (!numbers.has(id)) numbers.set(id, numbers.size + 1);
  return numbers;
}

function isIncluded(
  { id, summary, includeInContext }: OutlineSourceScene,
  { includedSceneIds, includeInContext: onlyContext, requireSummary }: OutlineFilter,
): boolean {
  // A missing set lets every scene pass, while an empty set lets none pass.
  if (includedSceneIds && !includedSceneIds.has(id)) return false;
  // Only an explicit `false` excludes a scene. Null and undefined count as included.
  if (onlyContext && includeInContext === false) return false;
  return !requireSummary || Boolean(summary?.trim());
}

/**
 * Passes `numerate` on next to the number, as `buildNumberTitleAttributes` checks both. Hiding the
 * number here does not change scene titles, which are built from the chapter's position.
 */
function outlineHeading({ position, title, numerate }: SourceHeading): OutlineHeading {
  return {
    number: numerate === false ? undefined : positionToNumber(position),
    title: title?.trim() || undefined,
    numerate,
  };
}

function renderOutlineXml(acts: readonly OutlineAct[], format: OutlineFormat = {}): string {
  // Without acts there is no root element either, so callers can test for an empty text.
  if (!acts.length) return '';
  const { rootTagName = 'outline', structureMode = 'acts_chapters_scenes' } = format;
  // Each scene is one string in the list, even if its summary has line breaks. The functions above
  // it add indentation per string, not per line.
  const scenesOf = ({ scenes }: OutlineChapter) => scenes.map((scene) => sceneElement(scene, format));
  const chaptersOf = ({ chapters }: OutlineAct) =>
    structureMode === 'scenes_only'
      ? chapters.flatMap(scenesOf)
      : chapters.flatMap((chapter) => nested('chapter', chapter, scenesOf(chapter)));
  // Only the full mode writes acts. In the other two the chapters or scenes of all acts follow
  // each other directly under the root.
  const lines =
    structureMode === 'acts_chapters_scenes'
      ? acts.flatMap((act) => nested('act', act, chaptersOf(act)))
      : acts.flatMap(chaptersOf);
  return [`<${rootTagName}>`, ...lines.map(indent), `</${rootTagName}>`].join('\n');
}

/** An element with indented children. Further lines of a summary are not indented, to keep the writer's line breaks. */
function nested(tag: string, heading: OutlineHeading, elements: string[]): string[] {
  const openingTag = [tag, ...buildNumberTitleAttributes(heading)].join(' ');
  return [`<${openingTag}>`, ...elements.map(indent), `</${tag}>`];
}

/**
 * Prefixes the first line only, unlike `indentXmlLines`. Each enclosing level calls it again, so a
 * scene within an act and a chapter ends up six spaces deep.
 */
const indent = (element: string) => `  ${element}`;

/**
 * Uses `custom-title` because the title is already complete. Another source would compose it again
 * from number and subtitle.
 */
function sceneElement(scene: OutlineScene, format: OutlineFormat): string {
  const { attrs } = buildSceneAttributes({
    source: 'custom-title',
    title: scene.title,
    subtitle: scene.subtitle,
    sceneNumber: scene.number,
    pointOfView: format.includeScenePointOfViewAttr ? scene.pointOfView : undefined,
    includeSubtitleAttr: format.includeSceneSubtitleAttr,
  });
  const openingTag = ['scene', ...attrs].join(' ');
  // The attributes are escaped, but the summary is written as it is. A scene without one becomes a
  // self-closing element.
  return scene.summary ? `<${openingTag}>${scene.summary}</scene>` : `<${openingTag}/>`;
}

/** A query's row: one scene with its chapter and act. */
export interface OutlineRow {
  actId: string;
  actPosition: number;
  actTitle?: string | null;
  actNumerate?: boolean | null;
  chapterId: string;
  chapterPosition: number;
  chapterTitle?: string | null;
  chapterNumerate?: boolean | null;
  sceneId: string;
  scenePosition: number;
  sceneSubtitle?: string | null;
  sceneSummary?: string | null;
  scenePov?: StoredPointOfView | null;
  includeInContext?: boolean | null;
}

/** Groups rows, which must be in the order of the story, to acts and chapters. */
export function groupOutlineRows(rows: readonly OutlineRow[]): OutlineSourceAct[] {
  // Maps keep the order of insertion, so acts come out in the order of their first rows.
  const acts = new Map<string, OutlineSourceAct>();
  const chapters = new Map<string, OutlineSourceChapter>();
  for (const row of rows) {
    // Chapters are found by their id alone. Act and chapter details are read from the chapter's
    // first row, and later rows add only their scene.
    let chapter = chapters.get(row.chapterId);
    if (!chapter) {
      chapter = {
        id: row.chapterId,
        position: row.chapterPosition,
        title: row.chapterTitle,
        numerate: row.chapterNumerate,
        scenes: [],
      };
      chapters.set(row.chapterId, chapter);
      const act = acts.get(row.actId) ?? {
        id: row.actId,
        position: row.actPosition,
        title: row.actTitle,
        numerate: row.actNumerate,
        chapters: [],
      };
      acts.set(row.actId, act);
      // Runs once per chapter, inside the branch for new ones. Outside it, a chapter with two
      // scenes would be listed twice in its act.
      act.chapters.push(chapter);
    }
    chapter.scenes.push({
      id: row.sceneId,
      position: row.scenePosition,
      subtitle: row.sceneSubtitle,
      summary: row.sceneSummary,
      pov: row.scenePov,
      includeInContext: row.includeInContext,
    });
  }
  return [...acts.values()];
}

export function renderOutline(acts: readonly OutlineSourceAct[], options: OutlineOptions = {}): string {
  return renderOutlineXml(buildOutlineTree(acts, options), options);
}

/**
 * Undefined options are fine here, as the default in `renderOutline` replaces them.
 */
export function renderOutlineFromRows(rows: readonly OutlineRow[], options?: OutlineOptions): string {
  return renderOutline(groupOutlineRows(rows), options);
}
