import type { StoryPart } from './story';
import { type Members, StoryObject } from './story-object';
import type { StoryViews } from './story-views';

/**
 * What a template sees of an act, a chapter or a scene. All three have a number, a title, a summary, a text and
 * neighbours, and answer for other parts of the novel as well: `chapter.title(scene.next)`.
 */
export abstract class PartView<Part extends StoryPart> {
  constructor(
    protected readonly views: StoryViews,
    readonly part: Part,
  ) {}

  /** What it shows wherever a template comes upon it. */
  protected abstract members(): Members;
  /** What it shows besides where the prompt is. */
  protected abstract ownMembers(): Members;
  /** How it reads where a template writes it. */
  abstract element(): string;
  /** Those among which it has neighbours. */
  protected abstract readonly siblings: readonly Part[];

  /** The act, the chapter or the scene at which the prompt is. */
  get own(): StoryObject {
    return new StoryObject(this.part, { ...this.members(), ...this.ownMembers() }, () => this.ownElement());
  }

  protected ownElement(): string {
    return this.element();
  }

  /** The part as another one leads to it. */
  get reference(): StoryObject {
    return new StoryObject(this.part, this.members(), () => this.element());
  }

  protected get story() {
    return this.views.story;
  }

  protected neighbour(step: 1 | -1, fits: (part: Part) => boolean = () => true): Part | undefined {
    const { siblings } = this;
    let at = siblings.indexOf(this.part);
    if (at < 0) return undefined;
    do at += step;
    while (siblings[at] && !fits(siblings[at]!));
    return siblings[at];
  }
}
