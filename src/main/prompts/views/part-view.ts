import type { StoryPart } from './story';
import { type Members, StoryObject } from './story-object';
import type { StoryViews } from './story-views';

/**
 * An act, a chapter or a scene as a template value. Its members also work for other parts of the novel:
 * `chapter.title(scene.next)`.
 */
export abstract class PartView<Part extends StoryPart> {
  constructor(
    protected readonly views: StoryViews,
    readonly part: Part,
  ) {}

  /** Members of every part, also of one that is reached through another part. */
  protected abstract members(): Members;
  /** Further members of the part in which the prompt is. */
  protected abstract ownMembers(): Members;
  /** The text that a template writes for the part. */
  abstract element(): string;
  /** The parts among which `previous` and `next` are looked up. */
  protected abstract readonly siblings: readonly Part[];

  /** The template value for the part in which the prompt is. */
  get own(): StoryObject {
    return new StoryObject(this.part, { ...this.members(), ...this.ownMembers() }, () => this.ownElement());
  }

  protected ownElement(): string {
    return this.element();
  }

  /** The template value when the part is reached through another one. */
  get reference(): StoryObject {
    return new StoryObject(this.part, this.members(), () => this.element());
  }

  protected get story() {
    return this.views.story;
  }

  protected neighbour(step: 1 | -1, fits: (part: Part) => boolean = () => true): Part | undefined {
    const index = this.siblings.indexOf(this.part);
    if (index < 0) return undefined;
    return step === 1
      ? this.siblings.slice(index + 1).find(fits)
      : this.siblings.slice(0, index).findLast(fits);
  }
}
