import { type ReadyValue, TemplateObject, type TemplateValue, textOf } from '#shared/prompts/language/index';
import type { Connection } from '../../storage/database';
import { ActView } from './act-view';
import { ChapterView } from './chapter-view';
import { type PlaceOfPrompt, storyFunctions } from './functions';
import { LoreList, LoreView } from './lore-view';
import { writeOutlineAround } from './novel-texts';
import { NovelContext } from './novel-view';
import { PovContext } from './pov-view';
import { SceneView } from './scene-view';
import type { Story, StoryAct, StoryChapter, StoryPart, StoryScene } from './story';
import { askable, type Members, readOnce, StoryObject, scenesOf } from './story-object';

/** All views of one story. Each part of the novel has one. */
export class StoryViews {
  readonly lore: LoreView;
  readonly novel: TemplateObject;
  private readonly views = new Map<StoryPart, ActView | ChapterView | SceneView>();
  private readonly parts: ReadonlyMap<string, StoryPart>;

  constructor(
    connection: Connection,
    readonly story: Story,
    /** The scene at which the prompt is. */
    readonly here?: StoryScene,
  ) {
    this.lore = new LoreView(connection, story);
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

  /** What a template can name of the story, when the prompt is at a scene and asks for this. */
  members(request: PlaceOfPrompt): Members {
    const { story, lore } = this;
    const here = this.here!;
    const loreOf = (target: ReadyValue) => {
      if (target instanceof LoreList) return target.entries;
      const part = this.partOf(target);
      return part ? lore.linkedTo(scenesOf(part)) : story.codex.entries.filter(({ id }) => id === target);
    };
    return {
      storySoFar: () => writeOutlineAround(story, here, 'storySoFar'),
      storyToCome: () => writeOutlineAround(story, here, 'storyToCome'),
      novel: () => this.novel,
      act: () => this.act(here.chapter.act).own,
      chapter: () => this.chapter(here.chapter).own,
      scene: () => this.scene(here).own,
      pov: () => new PovContext(story, story.scenes.includes(here) ? story.povOf(here) : undefined),
      lore: () =>
        new TemplateObject({
          members: readOnce({
            context: () => lore.relevantTo(here, request.message),
            all: () => {
              const all = lore.list(story.codex.entries);
              return askable(
                () => textOf(all),
                (target) => textOf(lore.list(loreOf(target))),
              );
            },
          }),
        }),
      ...storyFunctions(this, request),
    };
  }

  /** The part of the novel that a value stands for, as an object or by its id. */
  partOf(value: TemplateValue): StoryPart | undefined {
    if (value instanceof StoryObject) return value.part;
    return typeof value === 'string' ? this.parts.get(value.trim()) : undefined;
  }

  private viewOf<View extends ActView | ChapterView | SceneView>(part: StoryPart, build: () => View): View {
    const view = (this.views.get(part) as View | undefined) ?? build();
    this.views.set(part, view);
    return view;
  }
}
