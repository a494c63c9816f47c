/** Markdown as a reader sees it, with a map back to the original text. */
interface AnnotatedInput {
  rawText: string;
  plainText: string;
  /** Whether this part of the plain text is prose and not code or an address. */
  isTextSpan: (from: number, to: number) => boolean;
  /** Finds a part of the plain text in the original text. */
  mapSpan: (from: number, to: number) => { fromPos: number; toPos: number };
}

export function createAnnotatedInputFromMarkdown(rawText: string): AnnotatedInput {
  const reader = new MarkdownReader(rawText);
  reader.read();
  const { plain, origins, codeSpans } = reader;
  return {
    rawText,
    plainText: plain.join(''),
    isTextSpan: (from, to) => codeSpans.every(([start, end]) => to <= start || from >= end),
    mapSpan: (from, to) => {
      const fromPos = origins[from] ?? rawText.length;
      return { fromPos, toPos: to > from ? origins[to - 1]! + 1 : fromPos };
    },
  };
}

const fence = /^\s{0,3}(`{3,}|~{3,})/;
/** The marks at the beginning of headings, quotes, list items and task boxes. */
const lineOpening = /^(?:\s*>)*\s*(?:#{1,6}[ \t]+|(?:[-*+]|\d{1,9}[.)])[ \t]+(?:\[[ xX]\][ \t]+)?)?/;
const ruler = /^\s{0,3}(?:(?:-\s*){3,}|(?:\*\s*){3,}|(?:_\s*){3,}|=+)$/;

/** Marks inside a line. The reader sees only what the group `inside` holds. */
const inline: [pattern: RegExp, kind: 'code' | 'drop' | 'link' | 'escape'][] = [
  [/(?<ticks>`+)(?!`)(?<inside>.+?)(?<!`)\k<ticks>(?!`)/dy, 'code'],
  [/\\[!-/:-@[-`{-~]/y, 'escape'],
  [
    /!?\[(?<inside>(?:[^[\]\\]|\\.)*)\](?:\([^()\s]*(?:\([^()]*\)[^()\s]*)*(?:\s+"[^"]*")?\)|\[[^\]]*\])/dy,
    'link',
  ],
  [/<(?:https?:|mailto:)[^>\s]*>|<\/?[a-zA-Z][^<>]*>/y, 'drop'],
  [/\*{1,3}(?=\S)|(?<=\S)\*{1,3}|~~|(?<![\p{L}\p{N}])_{1,3}(?=\S)|(?<=\S)_{1,3}(?![\p{L}\p{N}])/uy, 'drop'],
];

class MarkdownReader {
  readonly plain: string[] = [];
  /** The position in the original text for every character of the plain text. */
  readonly origins: number[] = [];
  readonly codeSpans: [start: number, end: number][] = [];

  constructor(private readonly raw: string) {}

  read() {
    let from = 0;
    let open: string | undefined;
    for (const line of this.raw.split('\n')) {
      const to = from + line.length;
      const mark = fence.exec(line)?.[1];
      if (open !== undefined) {
        if (mark?.startsWith(open)) open = undefined;
      } else if (mark) open = mark;
      else if (!ruler.test(line)) this.readInline(from + lineOpening.exec(line)![0].length, to);
      if (to < this.raw.length) this.copy(to, to + 1);
      from = to + 1;
    }
  }

  private readInline(from: number, to: number) {
    let at = from;
    while (at < to) {
      const found = this.matchInline(at, to);
      if (!found) this.copy(at, at + 1);
      else if (found.kind === 'escape') this.copy(at + 1, at + 2);
      else if (found.kind === 'link') this.readInline(...found.inside!);
      else if (found.kind === 'code') {
        const start = this.origins.length;
        this.copy(...found.inside!);
        this.codeSpans.push([start, this.origins.length]);
      }
      at += found?.length ?? 1;
    }
  }

  private matchInline(at: number, to: number) {
    if (!/[`\\![<*~_]/.test(this.raw[at]!)) return undefined;
    for (const [pattern, kind] of inline) {
      pattern.lastIndex = at;
      const match = pattern.exec(this.raw);
      if (match && at + match[0].length <= to)
        return { kind, length: match[0].length, inside: match.indices?.groups?.inside };
    }
    return undefined;
  }

  private copy(from: number, to: number) {
    for (let at = from; at < to; at++) {
      this.plain.push(this.raw[at]!);
      this.origins.push(at);
    }
  }
}
