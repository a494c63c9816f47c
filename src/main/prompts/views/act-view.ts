/*
 * Presents an act to templates, as a short reference, an outline of summaries or the full text of
 * its scenes. The shared heading logic calls back into this class for siblings, views and the
 * reading of plain text. Whether the novel shows acts and chapters decides which tags are written.
 */
import { buildActAttributeList, buildChapterAttributeList, renderOutline } from '../xml/index';
import { type Heading, HeadingView, toNumber } from './heading-view';
import type { StoryAct, StoryPart, StoryScene } from './story';
import { actOf, type Members, type StoryObject } from './story-object';

export class ActView extends HeadingView<StoryAct> {
  protected readonly word = 'Act';

  get isShown() {
    return this.story.showsActs && this.part.id !== '';
  }

  protected get siblings() {
    return this.story.acts;
  }

  protected viewOf(part: StoryPart) {
    return this.views.act(actOf(part));
  }

  /**
   * The whole text serves as name and title. It gives a number only if all of it is numeric, so
   * "Act 2" gives none.
   */
  protected readPlain(text: string): Heading {
    return { name: text, title: text, number: toNumber(text) };
  }

  get attributes() {
    return buildActAttributeList(this.part);
  }

  /** The act as chapters and scenes refer to it; null when the novel shows no acts. */
  get mention(): StoryObject | null {
    return this.isShown ? this.reference : null;
  }

  /**
   * Adding the neighbours builds no other view yet, as they are functions that look up the sibling
   * when called.
   */
  protected override members(): Members {
    return { ...super.members(), ...this.neighbours() };
  }

  /** The act's outline, with the summaries of its scenes. */
  summary() {
    // The two flags come after the story's options and override them.
    return renderOutline([this.part], {
      ...this.story.outlineOptions,
      includeEmptyActs: true,
      includeEmptyChapters: true,
    });
  }

  /** The texts of the act's scenes, indented. */
  async fullText() {
    const { showsActs, showsChapters } = this.story;
    // Chapter tags move in one step when an act tag encloses them. Scene tags stay at six spaces
    // either way.
    const indent = showsActs ? '    ' : '  ';
    const lines = ['<novel>'];
    if (showsActs) lines.push(`  <${['act', ...this.attributes].join(' ')}>`);
    for (const chapter of this.part.chapters) {
      const attributes = buildChapterAttributeList(chapter);
      if (showsChapters) lines.push(`${indent}<${['chapter', ...attributes].join(' ')}>`);
      lines.push(...(await this.story.mapScenes(chapter.scenes, (scene) => this.write(scene))));
      if (showsChapters) lines.push(`${indent}</chapter>`);
    }
    if (showsActs) lines.push('  </act>');
    return [...lines, '</novel>'].join('\n');
  }

  private write(scene: StoryScene): string {
    const openingTag = ['scene', ...this.views.scene(scene).attributes()].join(' ');
    const text = this.story.proseOf(scene);
    // A scene without text is still listed, as a self-closing tag.
    if (!text) return `      <${openingTag}/>`;
    // Empty lines stay empty and get no indent.
    const lines = text.split('\n').map((line) => line && `        ${line}`);
    return [`      <${openingTag}>`, ...lines, '      </scene>'].join('\n');
  }
}
