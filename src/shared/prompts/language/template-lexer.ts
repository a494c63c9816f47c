/**
 * Cuts a template into tokens, one for each call of `nextToken`, until EOF comes back. Each call
 * moves `position` behind the token it returns, so the values in order add up to the whole
 * template. The content of a tag, such as a condition, comes out as PlainText too.
 */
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

/**
 * Needs an entry for each string that `tag` can match, since `nextToken` looks up the type without
 * a check.
 */
const TYPES: Readonly<Record<string, TemplateTokenType>> = {
  '{#elseif': TemplateTokenType.Elseif,
  '{#if': TemplateTokenType.If,
  '{#else}': TemplateTokenType.Else,
  '{#endif}': TemplateTokenType.Endif,
  '{!': TemplateTokenType.CommentStart,
  '!}': TemplateTokenType.CommentEnd,
  '{': TemplateTokenType.ExpressionStart,
  '}': TemplateTokenType.ExpressionEnd,
};

/** Splits a template into tags and text. */
export class TemplateLexer {
  private readonly tag = /\{(?:#elseif|#if|#else\}|#endif\}|!)?|!?\}/g;
  private position = 0;

  constructor(private readonly text: string) {}

  nextToken(): TemplateToken {
    const start = this.position;
    if (start >= this.text.length) return { type: TemplateTokenType.EOF, value: '' };
    this.tag.lastIndex = start;
    const tag = this.tag.exec(this.text);
    if (tag?.index === start) {
      this.position = this.tag.lastIndex;
      return { type: TYPES[tag[0]]!, value: tag[0] };
    }
    // The text ends where the next tag begins: `ab{c}` first gives `ab` and moves to index 2.
    // Without a further tag, the rest is one text.
    this.position = tag?.index ?? this.text.length;
    return { type: TemplateTokenType.PlainText, value: this.text.slice(start, this.position) };
  }
}
