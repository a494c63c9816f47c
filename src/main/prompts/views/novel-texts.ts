/*
 * Writes the novel as text for prompts: outlines, the full prose, and a list of parts with word
 * counts. The outline functions choose options for `renderOutline`. The other two first compute
 * one value per scene through `mapScenes` and keep it in a map whose keys are the scene objects.
 * Their nested writers then walk acts, chapters and scenes without waiting and read from that map,
 * so `story.scenes` must hold the same objects as the chapters do.
 */
import { docToPlainText } from '#shared/documents/index';
import { countWhitespaceWords } from '#shared/documents/words';
import { resolvePointOfViewName } from '#shared/point-of-view';
import { positionToNumber } from '#shared/scene-labels';
import {
  buildActAttributeList,
  buildChapterAttributeList,
  buildSceneAttributes,
  renderOutline,
  xmlAttribute,
} from '../xml/index';
import type { Story, StoryAct, StoryChapter, StoryScene } from './story';
import { scenesOf } from './story-object';
import type { StoryViews } from './story-views';

export function writeOutline(story: Story): string {
  // The two flags follow the spread, so they win over the story's own outline options.
  const options = { ...story.outlineOptions, includeEmptyActs: true, includeEmptyChapters: true };
  // An empty result is replaced, so that the caller gets an outline element in any case.
  return renderOutline(story.acts, options) || '<outline>\n</outline>';
}

/**
 * The outline of the scenes before the present one that have a summary, or of all scenes after it. Scenes that the
 * writer has excluded from the context are left out.
 */
export function writeOutlineAround(
  story: Story,
  currentScene: StoryScene,
  rootTagName: 'storySoFar' | 'storyToCome',
): string {
  const at = story.scenes.indexOf(currentScene);
  const isSoFar = rootTagName === 'storySoFar';
  // A note or a lore text has no place in the novel.
  if (at < 0) return '';
  // The present scene is in neither part: at index 2 of five scenes, `storySoFar` takes 0 and 1,
  // and `storyToCome` takes 3 and 4.
  const scenes = isSoFar ? story.scenes.slice(0, at) : story.scenes.slice(at + 1);
  // The whole tree of acts goes in, and the set of ids narrows it down to the chosen scenes.
  return renderOutline(story.acts, {
    ...story.outlineOptions,
    rootTagName,
    requireSummary: isSoFar,
    includeInContext: true,
    includedSceneIds: new Set(scenes.map(({ id }) => id)),
  });
}

/** The whole text of the novel. */
export async function writeNovel(views: StoryViews): Promise<string> {
  const { showsActs, showsChapters, scenes, acts } = views.story;
  // With acts and chapters shown, chapters are indented by 4 and scenes by 6. With chapters alone
  // it is 2 and 4, and without chapters scenes get 2. Only the start of a scene's element is
  // indented, not the later lines of its prose.
  const chapterIndent = showsActs ? '    ' : '  ';
  const sceneIndent = showsChapters ? `${chapterIndent}  ` : '  ';
  const write = (scene: StoryScene) => [scene, sceneIndent + views.scene(scene).element()] as const;
  const sceneTexts = new Map(await views.story.mapScenes(scenes, write));

  const writeChapter = (chapter: StoryChapter) => {
    // A scene that is missing from `story.scenes` would have no text here, and `join` would turn
    // it into a blank line.
    const lines = chapter.scenes.map((scene) => sceneTexts.get(scene)!);
    if (!showsChapters) return lines;
    const openingTag = `<chapter ${buildChapterAttributeList(chapter).join(' ')}>`;
    return [chapterIndent + openingTag, ...lines, `${chapterIndent}</chapter>`];
  };
  const writeAct = (act: StoryAct) => {
    const lines = act.chapters.flatMap(writeChapter);
    if (!showsActs) return lines;
    return [`  <act ${buildActAttributeList(act).join(' ')}>`, ...lines, '  </act>'];
  };
  return ['<novel>', ...acts.flatMap(writeAct), '</novel>'].join('\n');
}

/** The outline of the novel with word counts. */
export async function writeOutlineStats(story: Story, attributes: string[]): Promise<string> {
  const { showsActs, showsChapters, scenes, acts, novel, lore } = story;
  const counts = new Map(
    await story.mapScenes(scenes, (scene) => [scene, countWords(story, scene)] as const),
  );
  // A part without scenes counts 0 words. A scene without an entry in `counts` would make the sum
  // NaN.
  const wordsOf = (part: readonly StoryScene[]) => part.reduce((sum, scene) => sum + counts.get(scene)!, 0);

  const writeScene = (scene: StoryScene) => {
    const { attrs } = buildSceneAttributes({
      source: 'scene-title',
      sceneNumber: positionToNumber(scene.position),
      subtitle: scene.subtitle,
      mode: 'scene-number-with-subtitle',
      includeSubtitleAttr: true,
    });
    return `  <scene ${[...attrs, xmlAttribute('word_count', wordsOf([scene]))].join(' ')}/>`;
  };
  const writeChapter = (chapter: StoryChapter) => {
    const sizes = [
      xmlAttribute('scene_count', chapter.scenes.length),
      xmlAttribute('word_count', wordsOf(chapter.scenes)),
    ];
    return `  <chapter ${[...buildChapterAttributeList(chapter), ...sizes].join(' ')}/>`;
  };
  const writeAct = (act: StoryAct) => {
    // These lines already carry two spaces, which is right when no act surrounds them. Inside an
    // act, two more are put in front below.
    const chapters = act.chapters.map(writeChapter);
    if (!showsActs) return chapters;
    const sizes = [
      xmlAttribute('chapters_count', act.chapters.length),
      xmlAttribute('words_count', wordsOf(scenesOf(act))),
    ];
    const openingTag = ['act', ...buildActAttributeList(act), ...sizes].join(' ');
    return [`  <${openingTag}>`, ...chapters.map((chapter) => `  ${chapter}`), '  </act>'];
  };

  // The `pov` attribute is left out when no name is found, instead of being written empty.
  const narrator = resolvePointOfViewName(novel.pov, lore.entries);
  const openingTag = [
    'novel',
    ...attributes,
    ...(narrator ? [xmlAttribute('pov', narrator)] : []),
    xmlAttribute('word_count', wordsOf(scenes)),
  ].join(' ');
  // Without chapters the scenes form one flat list, and acts are not written either, because only
  // `writeAct` writes them.
  const lines = showsChapters ? acts.flatMap(writeAct) : scenes.map(writeScene);
  return [`<${openingTag}>`, ...lines, '</novel>'].join('\n');
}

/** Counts words as the editor does, including text that is hidden from models. */
function countWords(story: Story, scene: StoryScene): number {
  return countWhitespaceWords(
    docToPlainText(story.contentOf(scene), { excludeWordCountExcludedSections: true }),
  );
}
