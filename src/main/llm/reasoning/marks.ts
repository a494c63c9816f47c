import type { ModelTraits } from '#shared/records/models';

/** Where a model's text goes until one of the marks is reached. */
export interface Stretch {
  to: 'output' | 'reasoning' | 'nowhere';
  marks: Mark[];
}

export interface Mark {
  /** How long the mark is that stands at this place, or that more text must tell. */
  lengthAt: (text: string, place: number) => number | 'undecided' | null;
  next: () => Stretch;
  /** What the mark tells of a model about which nothing was known. */
  traits?: ModelTraits;
}

export const PLAIN: Stretch = { to: 'output', marks: [] };

function words(mark: string): Mark['lengthAt'] {
  return (text, place) => {
    if (text.startsWith(mark, place)) return mark.length;
    const isTail = text.length - place < mark.length;
    return isTail && mark.startsWith(text.slice(place)) ? 'undecided' : null;
  };
}

/** A tag with whatever stands in it before its `>`. */
function tag(name: string, inside: string, flags: string): Mark['lengthAt'] {
  const whole = new RegExp(`<${name}${inside}>`, `y${flags}`);
  const begun = new RegExp(`<${name}${inside}$`, `y${flags}`);
  const opening = words(`<${name}`);
  return (text, place) => {
    if (text[place] !== '<') return null;
    whole.lastIndex = place;
    begun.lastIndex = place;
    const length = whole.exec(text)?.[0].length;
    if (length) return length;
    const tail = text.slice(place, place + name.length + 1).toLowerCase();
    return begun.test(text) || opening(tail, 0) === 'undecided' ? 'undecided' : null;
  };
}

// Channels: <|channel|>analysis<|message|> … <|end|> … <|channel|>final<|message|> …

export const ASSISTANT = '<|start|>assistant';

function channel(name: string, next: () => Stretch): Mark[] {
  const mark = `<|channel|>${name}<|message|>`;
  const traits = { reasoningWrapper: 'harmony' } as const;
  return [ASSISTANT + mark, mark].map((text) => ({ lengthAt: words(text), next, traits }));
}

const toAnalysis = channel('analysis', () => analysis);
const toFinal = channel('final', () => PLAIN);
/** What is said beside the two channels is for nobody. */
export const CHANNELS: Stretch = { to: 'nowhere', marks: [...toAnalysis, ...toFinal] };
const analysis: Stretch = {
  to: 'reasoning',
  marks: [{ lengthAt: words('<|end|>'), next: () => CHANNELS }, ...toFinal],
};

// Tags: <think> … </think> …

interface Pair {
  start: string;
  end: string;
}

export const THINK: Pair = { start: '<think>', end: '</think>' };
const PAIRS = [
  THINK,
  { start: '<thinking>', end: '</thinking>' },
  { start: '<analysis>', end: '</analysis>' },
];

/** Some models begin their answer without ending their thoughts. */
const answerTags = ['final', 'answer', 'response', 'output'].map((name) => tag(name, '[^<>]*', 'i'));

export function thoughtsBetween({ start, end }: Pair): Stretch {
  const name = /^<([^\s<>]+)>$/.exec(start)?.[1];
  const out = () => outside;
  const outside: Stretch = {
    to: 'output',
    marks: [
      { lengthAt: name ? tag(name, '(?:\\s[^<>]*)?', '') : words(start), next: () => inside },
      // An end without a beginning: the server has kept the beginning for itself.
      ...(name ? [{ lengthAt: words(end), next: out }] : []),
    ],
  };
  const inside: Stretch = {
    to: 'reasoning',
    marks: [words(end), ...answerTags].map((lengthAt) => ({ lengthAt, next: out })),
  };
  return outside;
}

/** Of a model that is not known: the first mark tells how it does it. */
export const UNKNOWN: Stretch = {
  to: 'output',
  marks: [
    ...CHANNELS.marks,
    ...PAIRS.flatMap((reasoningTag) => {
      const traits = { reasoningWrapper: 'think-tag', reasoningTag } as const;
      return thoughtsBetween(reasoningTag).marks.map((mark) => ({ ...mark, traits }));
    }),
  ],
};
