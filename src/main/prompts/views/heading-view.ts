import { type ReadyValue, type TemplateValue, textOf } from '#shared/prompts/language/index';
import { positionToNumber } from '#shared/scene-labels';
import { parseElementAttributes } from '../xml/index';
import { PartView } from './part-view';
import type { StoryAct, StoryChapter, StoryPart } from './story';
import { askable, type Members, readOnce, StoryObject } from './story-object';

/** What a text says of an act or a chapter. */
export interface Heading {
  name?: string | null;
  title?: string;
  number?: number | null;
}

/** What acts and chapters have beyond scenes: a name that may be missing, and a number that may be hidden. */
export abstract class HeadingView<Part extends StoryAct | StoryChapter> extends PartView<Part> {
  protected abstract readonly word: 'Act' | 'Chapter';
  /** Not in every structure mode, and not around a note. */
  abstract readonly isShown: boolean;
  abstract readonly attributes: string[];

  abstract summary(): TemplateValue;
  abstract fullText(): TemplateValue;
  /** The act, or the chapter, that a part belongs to. */
  protected abstract viewOf(part: StoryPart): HeadingView<Part> | undefined;
  /** What a text says that is no element. */
  protected abstract readPlain(text: string): Heading;

  /** Long texts, each written once however often a template asks for it. */
  private readonly texts = readOnce({ summary: () => this.summary(), fullText: () => this.fullText() });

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
      askable(
        () => (this.isShown ? this[field] : ''),
        async (asked) => (this.isShown ? ((await this.headingOf(asked))[field] ?? '') : ''),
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
      askable(
        () => (this.part.id ? this.texts[field]() : ''),
        async (asked) => (await this.find(asked))?.texts[field]() ?? null,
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

  private async headingOf(asked: ReadyValue): Promise<Heading> {
    const view = asked instanceof StoryObject ? this.viewOf(asked.part) : undefined;
    return view ?? this.read(await textOf(asked));
  }

  private read(text: string): Heading {
    const attributes = parseElementAttributes(text, this.word);
    if (!attributes) return text.trim() ? this.readPlain(text.trim()) : {};
    const name = attributes.get('title') || attributes.get('name');
    const number = toNumber(attributes.get('number'));
    return { name, number, title: name ?? (number ? `${this.word} ${number}` : undefined) };
  }

  /** The one that is meant, among this one and those beside it. */
  private async find(asked: ReadyValue): Promise<HeadingView<Part> | undefined> {
    const views = this.siblings.map((part) => this.viewOf(part)!);
    if (asked instanceof StoryObject) {
      const meant = this.viewOf(asked.part);
      return views.find((view) => view === meant);
    }
    const text = await textOf(asked);
    const { name, title, number } = this.read(text);
    const isElement = parseElementAttributes(text, this.word) !== undefined;
    const called = (isElement ? name : title)?.toLowerCase();
    if (!called && number == null) return undefined;
    const isCalled = (view: HeadingView<Part>) =>
      [view.name, view.title].some((own) => own?.toLowerCase() === called);
    const isNumbered = (view: HeadingView<Part>) => number != null && view.number === number;
    // An element must fit in all that it says.
    if (isElement) return views.find((view) => (!called || isCalled(view)) && (!number || isNumbered(view)));
    return (
      views.find(({ part }) => part.id === text.trim()) ?? views.find(isCalled) ?? views.find(isNumbered)
    );
  }
}

/** The number that a text is, counted as positions are. */
export function toNumber(text: string | undefined): number | undefined {
  const number = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? positionToNumber(number) : undefined;
}
