import type { ModelTraits } from '#shared/records/models';
import {
  ASSISTANT,
  CHANNELS,
  type Mark,
  PLAIN,
  type Stretch,
  THINK,
  thoughtsBetween,
  UNKNOWN,
} from './marks';

/** What a piece of text turned out to be. */
export interface Split {
  /** Text of the answer. */
  output: string;
  reasoning: string;
  /** How the model marks its reasoning, once that is known from its text. */
  detectedTraits?: ModelTraits;
}

/** Tells a model's reasoning from its answer as the text streams in. One for each turn of a model. */
export interface ReasoningSplitter {
  process(piece: string): Split;
  /** What was held back, when nothing more comes. */
  flush(): Split;
}

export function createReasoningSplitter({ traits }: { traits: ModelTraits }): ReasoningSplitter {
  return new Splitter(traits);
}

class Splitter implements ReasoningSplitter {
  private readonly isKnown: boolean;
  private stretch: Stretch;
  /** The end of the text so far, while it may still become a mark. */
  private held = '';
  /** What stood outside the channels. Without any channel it was the answer. */
  private unplaced: string | null = '';
  private detectedTraits: ModelTraits | undefined;
  private mayBeginWithRole: boolean;

  constructor(traits: ModelTraits) {
    this.isKnown = traits.reasoningWrapper !== undefined;
    this.stretch = firstStretch(traits);
    this.mayBeginWithRole = traits.family === 'gpt-oss';
  }

  process(piece: string): Split {
    const text = this.held + piece;
    if (this.mayBeginWithRole && `${ASSISTANT}\r`.startsWith(text)) {
      this.held = text;
      return { output: '', reasoning: '' };
    }
    return this.split(this.withoutRole(text), false);
  }

  flush(): Split {
    const rest = this.split(this.withoutRole(this.held), true);
    const output = (this.unplaced ?? '') + rest.output;
    this.unplaced = null;
    return { ...rest, output };
  }

  private split(text: string, isEnd: boolean): Split {
    const found = { output: '', reasoning: '', nowhere: '' };
    let from = 0;
    let place = 0;
    while (place < text.length) {
      const met = findMark(this.stretch, text, place);
      if (met === 'undecided' && !isEnd) break;
      if (met && met !== 'undecided') {
        found[this.stretch.to] += text.slice(from, place);
        from = place += met.length;
        this.pass(met.mark);
      } else place++;
    }
    found[this.stretch.to] += text.slice(from, place);
    this.held = text.slice(place);
    if (this.unplaced !== null) this.unplaced += found.nowhere;
    const { output, reasoning } = found;
    return { output, reasoning, ...(this.detectedTraits && { detectedTraits: this.detectedTraits }) };
  }

  private pass({ next, traits }: Mark) {
    this.stretch = next();
    this.unplaced = null;
    if (!this.isKnown) this.detectedTraits ??= traits;
  }

  /** Some models begin by saying who speaks. */
  private withoutRole(text: string): string {
    const isFirst = this.mayBeginWithRole && text.startsWith(ASSISTANT);
    this.mayBeginWithRole = false;
    return isFirst ? text.slice(ASSISTANT.length).replace(/^(?:\r\n|\r|\n)/, '') : text;
  }
}

function firstStretch({ reasoningWrapper, reasoningTag }: ModelTraits): Stretch {
  if (reasoningWrapper === 'harmony') return CHANNELS;
  if (reasoningWrapper === 'think-tag') return thoughtsBetween(reasoningTag ?? THINK);
  return reasoningWrapper === 'none' ? PLAIN : UNKNOWN;
}

/** The mark that stands at a place of the text. */
function findMark({ marks }: Stretch, text: string, place: number) {
  let isUndecided = false;
  for (const mark of marks) {
    const length = mark.lengthAt(text, place);
    if (typeof length === 'number') return { mark, length };
    isUndecided ||= length === 'undecided';
  }
  return isUndecided ? 'undecided' : null;
}
