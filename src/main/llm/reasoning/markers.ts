import type { ModelTraits } from '#shared/records/models';

/** A state of the parser: the target of the text until one of the markers is reached. */
export interface ParserState {
  to: 'output' | 'reasoning' | 'nowhere';
  markers: Marker[];
}

export interface Marker {
  /** The length of the marker at this place, null when there is none, or 'undecided' until more text has arrived. */
  lengthAt: (text: string, position: number) => number | 'undecided' | null;
  next: () => ParserState;
  /** True for the end of reasoning that has no beginning: all text before it was reasoning. */
  endsUnopened?: boolean;
  /** Traits that the marker reveals of an unknown model. */
  traits?: ModelTraits;
}

export const PLAIN: ParserState = { to: 'output', markers: [] };

function words(mark: string): Marker['lengthAt'] {
  return (text, position) => {
    if (text.startsWith(mark, position)) return mark.length;
    const isTail = text.length - position < mark.length;
    return isTail && mark.startsWith(text.slice(position)) ? 'undecided' : null;
  };
}

/** Matches an opening tag. `inside` is the pattern of its attributes. */
function tag(name: string, inside: string, flags: string): Marker['lengthAt'] {
  const completeTag = new RegExp(`<${name}${inside}>`, `y${flags}`);
  const incompleteTag = new RegExp(`<${name}${inside}$`, `y${flags}`);
  const opening = words(`<${name}`);
  return (text, position) => {
    if (text[position] !== '<') return null;
    completeTag.lastIndex = position;
    incompleteTag.lastIndex = position;
    const length = completeTag.exec(text)?.[0].length;
    if (length) return length;
    const tail = text.slice(position, position + name.length + 1).toLowerCase();
    return incompleteTag.test(text) || opening(tail, 0) === 'undecided' ? 'undecided' : null;
  };
}

// Channels: <|channel|>analysis<|message|> … <|end|> … <|channel|>final<|message|> …

export const ASSISTANT = '<|start|>assistant';

function channel(name: string, next: () => ParserState): Marker[] {
  const mark = `<|channel|>${name}<|message|>`;
  const traits = { reasoningWrapper: 'harmony' } as const;
  return [ASSISTANT + mark, mark].map((text) => ({ lengthAt: words(text), next, traits }));
}

const toAnalysis = channel('analysis', () => analysis);
const toFinal = channel('final', () => PLAIN);
/** Text outside the two channels is dropped. */
export const CHANNELS: ParserState = { to: 'nowhere', markers: [...toAnalysis, ...toFinal] };
const analysis: ParserState = {
  to: 'reasoning',
  markers: [{ lengthAt: words('<|end|>'), next: () => CHANNELS }, ...toFinal],
};

// Tags: <think> … </think> …

export interface Pair {
  /** Empty when reasoning begins in the prompt, as many chat templates do it. The text then has only its end. */
  start: string;
  end: string;
}

export const THINK: Pair = { start: '<think>', end: '</think>' };
const PAIRS = [
  THINK,
  { start: '<thinking>', end: '</thinking>' },
  { start: '<analysis>', end: '</analysis>' },
  { start: '<seed:think>', end: '</seed:think>' },
  { start: '[THINK]', end: '[/THINK]' },
];

/** Some models begin their answer without closing the reasoning. */
const answerTags = ['final', 'answer', 'response', 'output'].map((name) => tag(name, '[^<>]*', 'i'));

/** The states of a turn: outside the tags, inside them, where it begins if the prompt has opened them, and the answer. */
export function reasoningBetween({ start, end }: Pair): Record<'outside' | 'inside' | 'answer', ParserState> {
  const name = /^<\/?([^\s<>]+)>$/.exec(start || end)?.[1];
  const opening = name ? tag(name, '(?:\\s[^<>]*)?', '') : words(start);
  const begin = name || start ? [{ lengthAt: opening, next: () => inside }] : [];
  const closing = { lengthAt: words(end), next: () => answer };
  const answer: ParserState = { to: 'output', markers: name ? [...begin, closing] : begin };
  const inside: ParserState = {
    to: 'reasoning',
    markers: [...begin, closing, ...answerTags.map((lengthAt) => ({ ...closing, lengthAt }))],
  };
  if (!name) return { outside: answer, inside, answer };
  const traits = { reasoningWrapper: 'think-tag', reasoningTag: { start: '', end } } as const;
  const unopened = { ...closing, endsUnopened: true, traits };
  return { outside: { ...answer, markers: [...begin, unopened] }, inside, answer };
}

/** Whether a text holds such markers. A model that has read it may quote them. */
export const hasMarkers = (text: string) =>
  text.includes('<|channel|>') ||
  // An opening tag may have attributes.
  PAIRS.some(({ start, end }) => text.includes(start.slice(0, -1)) || text.includes(end));

/** The start for an unknown model. Its first marker reveals the format. */
export const UNKNOWN: ParserState = {
  to: 'output',
  markers: [
    ...CHANNELS.markers,
    ...PAIRS.flatMap((reasoningTag) => {
      const traits = { reasoningWrapper: 'think-tag', reasoningTag } as const;
      return reasoningBetween(reasoningTag).outside.markers.map((marker) => ({ traits, ...marker }));
    }),
  ],
};
