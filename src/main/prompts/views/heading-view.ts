import { type ReadyValue, type TemplateValue, textOf } from '#shared/prompts/language/index';
import { positionToNumber } from '#shared/scene-labels';
import { parseElementAttributes } from '../xml/index';
import { PartView } from './part-view';
import { ContentSelection } from './selection';
import type { StoryAct, StoryChapter, StoryPart } from './story';
import { callableMember, type Members, memoizeMembers, StoryObject } from './story-object';

/** The heading of an act or a chapter, as far as a text gives it. */
export interface Heading {
  name?: string | null;
  title?: string;
  number?: number | null;
}

/** The common part of acts and chapters. Unlike scenes, they may have no name, and their number may be hidden. */
export abstract class HeadingView<Part extends StoryAct | StoryChapter> extends PartView<Part> {
  protected abstract readonly word: 'Act' | 'Chapter';
  /** False when the novel's structure has no such level, and for notes. */
  abstract readonly isShown: boolean;
  abstract readonly attributes: string[];

  abstract summary(): TemplateValue;
  abstract fullText(): TemplateValue;
  /** The view of the act or chapter that contains a part. */
  protected abstract viewOf(part: StoryPart): HeadingView<Part> | undefined;
  /** Reads a heading from plain text, which is not an XML element. */
  protected abstract readPlain(text: string): Heading;

  /** Long texts, which are written at most once per request. */
  private readonly texts = memoizeMembers({ summary: () => this.summary(), fullText: () => this.fullText() });

  get name(): string | null {
    return this.part.title.trim() || null;
  }

  get title(): string {
    return this.name ?? `${this.word} ${positionToNumber(this.part.position)}`;
  }

  get number(): number | null {
    return this.part.numerate === false ? null : positionToNumber(this.part.position);
  }

  element(): string {
    return this.isShown ? `<${[this.word.toLowerCase(), ...this.attributes].join(' ')}/>` : '';
  }

  protected members(): Members {
    const heading = (field: keyof Heading) => () =>
      callableMember(
        () => (this.isShown ? this[field] : ''),
        async (argument) => (this.isShown ? ((await this.headingOf(argument))[field] ?? '') : ''),
      );
    return {
      id: () => this.part.id,
      name: heading('name'),
      title: heading('title'),
      number: heading('number'),
    };
  }

  protected ownMembers(): Members {
    const text = (field: 'summary' | 'fullText') => () =>
      callableMember(
        () => (this.part.id ? this.texts[field]() : ''),
        async (argument) => (await this.find(argument))?.texts[field]() ?? null,
      );
    return { summary: text('summary'), fullText: text('fullText') };
  }

  protected neighbours(): Members {
    const neighbour = (step: 1 | -1) => () => {
      const part = this.isShown ? this.neighbour(step) : undefined;
      return part ? this.viewOf(part)!.reference : '';
    };
    return { previous: neighbour(-1), next: neighbour(1) };
  }

  private async headingOf(argument: ReadyValue): Promise<Heading> {
    return this.viewAround(argument) ?? this.read(await textOf(argument));
  }

  /** The view for an object or for what the writer has chosen. A text is a title here, never an id. */
  private viewAround(argument: ReadyValue): HeadingView<Part> | undefined {
    const part = typeof argument === 'string' ? undefined : this.views.partOf(argument);
    return part && this.viewOf(part);
  }

  private read(text: string): Heading {
    const attributes = parseElementAttributes(text, this.word);
    if (!attributes) return text.trim() ? this.readPlain(text.trim()) : {};
    const name = attributes.get('title') || attributes.get('name');
    const number = toNumber(attributes.get('number'));
    return { name, number, title: name ?? (number ? `${this.word} ${number}` : undefined) };
  }

  /** Finds the act or chapter that a template refers to: one that the writer has chosen, or a sibling of this one. */
  private async find(argument: ReadyValue): Promise<HeadingView<Part> | undefined> {
    if (argument instanceof ContentSelection) return this.viewAround(argument);
    const views = this.siblings.map((part) => this.viewOf(part)!);
    if (argument instanceof StoryObject) return views.find((view) => view === this.viewAround(argument));
    const text = await textOf(argument);
    const { name, title, number } = this.read(text);
    const isElement = parseElementAttributes(text, this.word) !== undefined;
    const called = (isElement ? name : title)?.toLowerCase();
    if (!called && number == null) return undefined;
    const isCalled = (view: HeadingView<Part>) =>
      [view.name, view.title].some((own) => own?.toLowerCase() === called);
    const isNumbered = (view: HeadingView<Part>) => number != null && view.number === number;
    // An XML element must match in both title and number.
    if (isElement) return views.find((view) => (!called || isCalled(view)) && (!number || isNumbered(view)));
    return (
      views.find(({ part }) => part.id === text.trim()) ?? views.find(isCalled) ?? views.find(isNumbered)
    );
  }
}

/** Parses a number; undefined when the text is none. */
export function toNumber(text: string | undefined): number | undefined {
  const number = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? positionToNumber(number) : undefined;
}
