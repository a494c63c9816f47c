import { buildChapterAttributeList } from '../xml/index';
import { type Heading, HeadingView, toNumber } from './heading-view';
import type { StoryChapter, StoryPart } from './story';
import { chapterOf, type Members, StoryObject } from './story-object';

export class ChapterView extends HeadingView<StoryChapter> {
  protected readonly word = 'Chapter';

  get isShown() {
    return this.story.showsChapters && this.part.id !== '';
  }

  /** The chapters of the same act. */
  protected get siblings() {
    return this.part.act.chapters;
  }

  protected viewOf(part: StoryPart) {
    const chapter = chapterOf(part);
    return chapter && this.views.chapter(chapter);
  }

  /** Reads a heading such as "Chapter 12", which also gives the number. */
  protected readPlain(text: string): Heading {
    const number = toNumber(text.match(/\d+/)?.[0]);
    const isNumber = String(Number(text)) === text;
    return { name: text, title: isNumber ? `Chapter ${number}` : text, number };
  }

  get attributes() {
    return buildChapterAttributeList({ ...this.part, order: 'title-first' });
  }

  /** The chapter as its scenes refer to it, with the number first. */
  get mention(): StoryObject | null {
    const attributes = buildChapterAttributeList(this.part);
    const element = `<${['chapter', ...attributes].join(' ')}/>`;
    return this.isShown ? new StoryObject(this.part, this.members(), () => element) : null;
  }

  protected override members(): Members {
    return { ...super.members(), act: () => this.views.act(this.part.act).mention };
  }

  protected override ownMembers(): Members {
    return { ...super.ownMembers(), ...this.neighbours() };
  }

  /** The summaries of the chapter's scenes. */
  summary() {
    const indent = this.isShown ? '  ' : '';
    const summaries = this.part.scenes.flatMap((scene) => this.views.scene(scene).summary() ?? []);
    const lines = summaries.flatMap((summary) => summary.split('\n'));
    return this.wrap(lines.map((line) => line && indent + line));
  }

  /** The texts of the chapter's scenes. All lines of a scene after its first are indented one step further. */
  async fullText() {
    const indent = this.isShown ? '  ' : '';
    const write = (line: string, index: number) => line && indent + (index ? '  ' : '') + line;
    const scenes = await this.story.mapScenes(this.part.scenes, (scene) =>
      this.views.scene(scene).element().split('\n').map(write).join('\n'),
    );
    return this.wrap(scenes);
  }

  private wrap(lines: string[]): string | null {
    if (!lines.length) return null;
    if (!this.isShown) return lines.join('\n');
    return [`<${['chapter', ...this.attributes].join(' ')}>`, ...lines, '</chapter>'].join('\n');
  }
}
