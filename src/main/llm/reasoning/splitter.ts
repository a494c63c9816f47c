import type { ModelTraits } from '#shared/records/models';
import {
  ASSISTANT,
  CHANNELS,
  type Marker,
  type Pair,
  type ParserState,
  PLAIN,
  reasoningBetween,
  THINK,
  UNKNOWN,
} from './markers';

/** A piece of text, separated into answer and reasoning. */
export interface Split {
  /** The answer's part of the text. */
  output: string;
  reasoning: string;
  /** True when all that was returned as the answer before was reasoning. */
  takesOutput?: boolean;
  /** The format of the model's reasoning, once its text has revealed it. */
  detectedTraits?: ModelTraits;
}

/** Separates a model's reasoning from its answer while the text streams in. Each turn needs a new splitter. */
export interface ReasoningSplitter {
  process(piece: string): Split;
  /** Returns the text that was held back, when the turn has ended or was cut off. */
  flush(options?: { isCutOff?: boolean }): Split;
}

interface TurnOptions {
  traits: ModelTraits;
  /** True when the model was told not to reason. */
  isOff?: boolean;
  /** True when the service has reported the reasoning of this turn apart. */
  isApart?: boolean;
  /** True when the model has read such markers. Those after the beginning of its answer are part of the text then. */
  mayQuote?: boolean;
}

export function createReasoningSplitter(options: TurnOptions): ReasoningSplitter {
  return new Splitter(options);
}

class Splitter implements ReasoningSplitter {
  private readonly isKnown: boolean;
  private readonly tag: Pair;
  private readonly mayQuote: boolean;
  private state: ParserState;
  /** The end of the text, held back while it may be the beginning of a marker. */
  private undecidedText = '';
  /** Text outside the channels, or reasoning that began in the prompt. If no marker ever comes, it was the answer. */
  private unmarkedText: string | null = '';
  private detectedTraits: ModelTraits | undefined;
  private mayBeginWithRole: boolean;

  constructor(options: TurnOptions) {
    const { traits, mayQuote = false } = options;
    this.isKnown = traits.reasoningWrapper !== undefined;
    this.tag = traits.reasoningTag ?? THINK;
    this.mayQuote = mayQuote;
    this.state = initialState(options, this.tag);
    this.mayBeginWithRole = traits.family === 'gpt-oss';
  }

  process(piece: string): Split {
    const text = this.undecidedText + piece;
    // The role header may arrive in pieces, and a line break may follow it.
    if (this.mayBeginWithRole && `${ASSISTANT}\r`.startsWith(text)) {
      this.undecidedText = text;
      return { output: '', reasoning: '' };
    }
    return this.split(this.withoutRole(text), { isEnd: false });
  }

  flush({ isCutOff = false } = {}): Split {
    const rest = this.split(this.withoutRole(this.undecidedText), { isEnd: true });
    const output = this.unmarkedText;
    this.unmarkedText = null;
    const isReasoning = this.state.to === 'reasoning';
    if (!output || (isReasoning && isCutOff)) return rest;
    if (!isReasoning) return { ...rest, output };
    // The model can also answer without reasoning, so its next text is not taken for it.
    const { end } = this.tag;
    return { ...rest, output, detectedTraits: { reasoningTag: { start: end.replace('/', ''), end } } };
  }

  private split(text: string, { isEnd }: { isEnd: boolean }): Split {
    const texts = { output: '', reasoning: '', nowhere: '' };
    let takesOutput = false;
    let from = 0;
    let position = 0;
    while (position < text.length) {
      const match = findMarker(this.state, text, position);
      if (match === 'undecided' && !isEnd) break;
      if (match && match !== 'undecided') {
        texts[this.state.to] += text.slice(from, position);
        position += match.length;
        from = position;
        if (match.marker.endsUnopened) {
          takesOutput = true;
          texts.reasoning = texts.output;
          texts.output = '';
        }
        this.enter(match.marker);
      } else {
        const isAnswer = this.state.to === 'output' && text[position]!.trim();
        if (isAnswer && this.mayQuote) this.state = PLAIN;
        position++;
      }
    }
    texts[this.state.to] += text.slice(from, position);
    this.undecidedText = text.slice(position);
    const { output, reasoning, nowhere } = texts;
    if (this.unmarkedText !== null) this.unmarkedText += nowhere + reasoning;
    const { detectedTraits } = this;
    return {
      output,
      reasoning,
      ...(takesOutput && { takesOutput }),
      ...(detectedTraits && { detectedTraits }),
    };
  }

  private enter({ next, traits, endsUnopened }: Marker) {
    this.state = next();
    this.unmarkedText = null;
    if (!this.isKnown || endsUnopened) this.detectedTraits ??= traits;
  }

  /** Removes the role header with which some models begin. */
  private withoutRole(text: string): string {
    const isFirst = this.mayBeginWithRole && text.startsWith(ASSISTANT);
    this.mayBeginWithRole = false;
    return isFirst ? text.slice(ASSISTANT.length).replace(/^(?:\r\n|\r|\n)/, '') : text;
  }
}

function initialState({ traits, isOff, isApart }: TurnOptions, tag: Pair): ParserState {
  const { reasoningWrapper: wrapper } = traits;
  const { outside, inside, answer } = reasoningBetween(tag);
  if (wrapper === 'none') return PLAIN;
  if (isApart) return answer;
  if (wrapper === 'harmony') return CHANNELS;
  if (wrapper !== 'think-tag') return UNKNOWN;
  return tag.start || isOff ? outside : inside;
}

/** The marker at a place in the text, and its length there. */
function findMarker({ markers }: ParserState, text: string, position: number) {
  let isUndecided = false;
  for (const marker of markers) {
    const length = marker.lengthAt(text, position);
    if (typeof length === 'number') return { marker, length };
    isUndecided ||= length === 'undecided';
  }
  return isUndecided ? 'undecided' : null;
}
