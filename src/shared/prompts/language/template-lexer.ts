export enum TemplateTokenType {
  PlainText,
  CommentStart,
  CommentEnd,
  ExpressionStart,
  ExpressionEnd,
  If,
  Elseif,
  Else,
  Endif,
  EOF,
}

export interface TemplateToken {
  type: TemplateTokenType;
  value: string;
}

/** A longer tag stands before the one with which it begins. */
const TAGS: readonly TemplateToken[] = [
  { value: '{#elseif', type: TemplateTokenType.Elseif },
  { value: '{#if', type: TemplateTokenType.If },
  { value: '{#else}', type: TemplateTokenType.Else },
  { value: '{#endif}', type: TemplateTokenType.Endif },
  { value: '{!', type: TemplateTokenType.CommentStart },
  { value: '!}', type: TemplateTokenType.CommentEnd },
  { value: '{', type: TemplateTokenType.ExpressionStart },
  { value: '}', type: TemplateTokenType.ExpressionEnd },
];

/** Cuts a template into its tags and the text around and inside them. */
export class TemplateLexer {
  #position = 0;

  constructor(private readonly text: string) {}

  nextToken(): TemplateToken {
    const start = this.#position;
    if (start >= this.text.length) return { type: TemplateTokenType.EOF, value: '' };
    const tag = TAGS.find(({ value }) => this.text.startsWith(value, start));
    if (tag) {
      this.#position += tag.value.length;
      return tag;
    }
    const nextTag = /[{}]|!}/g;
    nextTag.lastIndex = start;
    this.#position = nextTag.exec(this.text)?.index ?? this.text.length;
    return { type: TemplateTokenType.PlainText, value: this.text.slice(start, this.#position) };
  }
}
