/*
 * Turns the text of a template into a syntax tree by recursive descent, with one token of
 * lookahead. `parseTemplate` makes a new parser for each text, because the token, the depth and
 * the number of parts belong to a single run. A block collects statements, and a condition parses
 * further blocks for its branches. The text within a tag goes to ExpressionParser, whose errors
 * come back with the kind of tag in front. Errors and exceeded limits throw, so a caller never
 * gets half a tree.
 */
import { ExpressionParser } from './expression-parser';
import type { Comment, Expression, IfStatement, Program, Statement } from './syntax-tree';
import { TemplateLexer, type TemplateToken, TemplateTokenType } from './template-lexer';

/** The limit for nested conditions, so that the recursive evaluation does not overflow the stack. */
const MAX_DEPTH = 500;
/** The limit for tags, texts and operators, so that parsing takes only a moment. */
const MAX_PARTS = 20_000;

const BRANCH_ENDS = [TemplateTokenType.Elseif, TemplateTokenType.Else, TemplateTokenType.Endif];

export function parseTemplate(text: string): Program {
  return new TemplateParser(new TemplateLexer(text)).parseProgram();
}

/** Parses a template. Closing tags without an opening one are text. */
class TemplateParser {
  /**
   * The next token, not yet consumed. Only `advance` replaces it, so a method can check its type
   * and still leave it to the caller.
   */
  private token: TemplateToken;
  /** The current depth of conditions, alternatives included. */
  private depth = 0;
  private parts = 0;

  constructor(private readonly lexer: TemplateLexer) {
    this.token = lexer.nextToken();
  }

  parseProgram(): Program {
    return this.parseBlock([]);
  }

  private parseBlock(endTokens: readonly TemplateTokenType[]): Program {
    const body: Statement[] = [];
    while (this.token.type !== TemplateTokenType.EOF && !endTokens.includes(this.token.type)) {
      body.push(this.parseStatement());
    }
    return { type: 'Program', body };
  }

  private parseStatement(): Statement {
    // Nested blocks add to the same total, which is never reset. `{a}` counts as one here, plus
    // the steps of its expression.
    this.countParts(1);
    switch (this.token.type) {
      case TemplateTokenType.CommentStart:
        return this.parseComment();
      case TemplateTokenType.ExpressionStart:
        return this.parseExpressionInTag('expression');
      case TemplateTokenType.If: {
        const statement = this.parseIfStatement('if condition');
        // A branch stops at one of BRANCH_ENDS or at the end of the text, and `parseAlternate` has
        // already taken `{#elseif` and `{#else}`. If this is not `{#endif}`, the template is over.
        if (!this.skip(TemplateTokenType.Endif)) {
          throw new Error("Unclosed if statement, expected '{#endif}' but found end of template");
        }
        return statement;
      }
      default:
        // This also takes closing tags at which the current block does not end: a second `{#else}`
        // in the same condition becomes text.
        return { type: 'PlainText', value: this.advance().value };
    }
  }

  private parseComment(): Comment {
    this.advance();
    // `{!!}` has no text token between its tags, so its value is empty.
    const value = this.token.type === TemplateTokenType.PlainText ? this.advance().value : '';
    if (!this.skip(TemplateTokenType.CommentEnd)) throw new Error('Unclosed comment');
    return { type: 'Comment', value };
  }

  /** Parses a condition up to its `{#endif}`, which the caller reads: it closes all alternatives at once. */
  private parseIfStatement(what: string): IfStatement {
    if (++this.depth > MAX_DEPTH) throw new Error('Too many if statements inside each other.');
    const test = this.parseExpressionInTag(what);
    const consequent = this.parseBlock(BRANCH_ENDS);
    const alternate = this.parseAlternate();
    // The depth falls only after the alternate, because each `{#elseif` lies one level deeper in
    // the tree: a condition with two of them reaches depth 3.
    this.depth--;
    return { type: 'IfStatement', test, consequent, alternate };
  }

  private parseAlternate(): IfStatement | Program | undefined {
    if (this.token.type === TemplateTokenType.Elseif) return this.parseIfStatement('elseif condition');
    if (this.skip(TemplateTokenType.Else)) return this.parseBlock([TemplateTokenType.Endif]);
  }

  private parseExpressionInTag(what: string): Expression {
    // Drops the opening tag, whose type the caller has already checked.
    this.advance();
    if (this.token.type !== TemplateTokenType.PlainText || !this.token.value.trim()) {
      throw new Error(`Missing ${what}.`);
    }
    const text = this.advance().value.trim();
    if (!this.skip(TemplateTokenType.ExpressionEnd)) {
      throw new Error(`Unclosed tag for ${what}, expected '}'.`);
    }
    const { expression, steps } = readExpression(text, what);
    this.countParts(steps);
    return expression;
  }

  private countParts(parts: number) {
    this.parts += parts;
    if (this.parts > MAX_PARTS) throw new Error('The template has too many tags.');
  }

  private advance(): TemplateToken {
    const token = this.token;
    this.token = this.lexer.nextToken();
    return token;
  }

  private skip(type: TemplateTokenType): boolean {
    if (this.token.type !== type) return false;
    this.advance();
    return true;
  }
}

function readExpression(text: string, what: string) {
  try {
    const parser = new ExpressionParser(text);
    return { expression: parser.parse(), steps: parser.steps };
  } catch (error) {
    throw new Error(`Invalid ${what}: ${(error as Error).message}`);
  }
}
