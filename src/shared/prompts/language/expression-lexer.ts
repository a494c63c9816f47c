/**
 * Turns the text of one tag into tokens, one for each call of `nextToken`. The only state is a
 * position in the trimmed text: a read starts there and moves it past what was taken, so tokens
 * come out once and in order. At the end the result is EOF, however often it is requested. A
 * character that begins no token throws an error, and so does a string with a line break.
 */
export enum ExpressionTokenType {
  Identifier,
  String,
  Number,
  LParen,
  RParen,
  Comma,
  Operator,
  Dot,
  EOF,
}

export interface ExpressionToken {
  type: ExpressionTokenType;
  value: string;
}

const SIGNS: Readonly<Record<string, ExpressionTokenType>> = {
  '.': ExpressionTokenType.Dot,
  '(': ExpressionTokenType.LParen,
  ')': ExpressionTokenType.RParen,
  ',': ExpressionTokenType.Comma,
  '+': ExpressionTokenType.Operator,
};

/**
 * The `y` flag makes a pattern match exactly at `lastIndex` and not further on, which `take`
 * relies on.
 */
const SPACE = /\s+/y;
const NUMBER = /[0-9]+/y;
const NAME = /[A-Za-z_][A-Za-z0-9_]*/y;

/** Splits the content of a tag into names, literals and operators. */
export class ExpressionLexer {
  private readonly text: string;
  private position = 0;

  constructor(text: string) {
    this.text = text.trim();
  }

  nextToken(): ExpressionToken {
    this.take(SPACE);
    if (this.position >= this.text.length) return { type: ExpressionTokenType.EOF, value: '' };
    const character = String.fromCodePoint(this.text.codePointAt(this.position)!);
    if (character === '"' || character === "'") return this.readString(character);
    // There are no decimals: `1.5` gives 1, a dot and 5, which the parser then refuses.
    const digits = this.take(NUMBER);
    if (digits) return { type: ExpressionTokenType.Number, value: digits };
    const name = this.take(NAME);
    if (name) {
      return {
        type: name === 'is' ? ExpressionTokenType.Operator : ExpressionTokenType.Identifier,
        value: name,
      };
    }
    const type = SIGNS[character];
    if (type === undefined) throw new Error(`ExpressionLexer: Unexpected character: ${character}`);
    this.position++;
    return { type, value: character };
  }

  /** Reads a string up to its closing quote, or to the end of the tag if there is none. */
  private readString(quote: string): ExpressionToken {
    const start = this.position + 1;
    const end = this.text.indexOf(quote, start);
    const value = end < 0 ? this.text.slice(start) : this.text.slice(start, end);
    if (/[\r\n]/.test(value)) throw new Error('ExpressionLexer: String literals cannot contain newlines.');
    // Moves past the closing quote too. Without one the position ends up beyond the text, which
    // the next call reads as EOF.
    this.position = start + value.length + 1;
    return { type: ExpressionTokenType.String, value };
  }

  private take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.position;
    const match = pattern.exec(this.text)?.[0];
    this.position += match?.length ?? 0;
    return match;
  }
}
