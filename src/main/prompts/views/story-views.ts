import { type ReadyValue, TemplateObject, type TemplateValue, textOf } from '#shared/prompts/language/index';
import type { Database } from '../../storage/database';
import { ActView } from './act-view';
import { ChapterView } from './chapter-view';
import { type BeatRequest, storyFunctions } from './functions';
import { LoreList, LoreView } from './lore-view';
import { writeOutlineAround } from './novel-texts';
import { NovelContext } from './novel-view';
import { PovContext } from './pov-view';
import { SceneView } from './scene-view';
import { ContentSelection } from './selection';
import type { Story, StoryAct, StoryChapter, StoryPart, StoryScene } from './story';
import { callableMember, type Members, memoizeMembers, StoryObject, scenesOf } from './story-object';

/** The template values of one story. Each part of the novel has one view. */
export class StoryViews {
  readonly lore: LoreView;
  readonly novel: TemplateObject;
  private readonly views = new Map<StoryPart, ActView | ChapterView | SceneView>();
  private readonly parts: ReadonlyMap<string, StoryPart>;

  constructor(
    db: Database,
    readonly story: Story,
    /** The scene in which the prompt is. */
    readonly currentScene?: StoryScene,
  ) {
    this.lore = new LoreView(db, story);
    this.novel = new NovelContext(this);
    const chapters = story.acts.flatMap((act) => act.chapters);
    this.parts = new Map([...story.acts, ...chapters, ...story.scenes].map((part) => [part.id, part]));
  }

  act(act: StoryAct): ActView {
    return this.viewOf(act, () => new ActView(this, act));
  }

  chapter(chapter: StoryChapter): ChapterView {
    return this.viewOf(chapter, () => new ChapterView(this, chapter));
  }

  scene(scene: StoryScene): SceneView {
    return this.viewOf(scene, () => new SceneView(this, scene));
  }

  /** The names for templates that come from the story, for a prompt in this scene. */
  members(request: BeatRequest): Members {
    const { story, lore } = this;
    const currentScene = this.currentScene!;
    const loreOf = (target: ReadyValue) => {
      const own =
        target instanceof LoreList ? target.entries : story.lore.entries.filter(({ id }) => id === target);
      return [...new Set([...own, ...lore.linkedTo(this.partsOf(target).flatMap(scenesOf))])];
    };
    return {
      storySoFar: () => writeOutlineAround(story, currentScene, 'storySoFar'),
      storyToCome: () => writeOutlineAround(story, currentScene, 'storyToCome'),
      novel: () => this.novel,
      act: () => this.act(currentScene.chapter.act).own,
      chapter: () => this.chapter(currentScene.chapter).own,
      scene: () => this.scene(currentScene).own,
      // A note or a lore text has no point of view.
      pov: () =>
        new PovContext(this, story.scenes.includes(currentScene) ? story.povOf(currentScene) : undefined),
      lore: () =>
        new TemplateObject({
          members: memoizeMembers({
            context: () => lore.relevantTo(currentScene, request.message),
            all: () => {
              const all = lore.list(story.lore.entries);
              return callableMember(
                () => textOf(all),
                (target) => textOf(lore.list(loreOf(target))),
              );
            },
          }),
        }),
      ...storyFunctions(this, request),
    };
  }

  /** The parts that a template value refers to: an object, an id, or what the writer has chosen for an input. */
  partsOf(value: TemplateValue): readonly StoryPart[] {
    if (value instanceof ContentSelection) return value.parts;
    if (value instanceof StoryObject) return [value.part];
    const part = typeof value === 'string' && this.parts.get(value.trim());
    return part ? [part] : [];
  }

  /** The part that a template value refers to. Where only one can be meant, the first chosen one is. */
  partOf(value: TemplateValue): StoryPart | undefined {
    return this.partsOf(value)[0];
  }

  private viewOf<View extends ActView | ChapterView | SceneView>(part: StoryPart, build: () => View): View {
    const view = (this.views.get(part) as View | undefined) ?? build();
    this.views.set(part, view);
    return view;
  }
}
