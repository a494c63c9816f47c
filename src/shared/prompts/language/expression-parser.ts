/*
 * Builds the syntax tree of one expression by recursive descent, looking one token ahead through
 * `token`. `parse` reads the operators, `parsePrimary` the members and calls attached to a value,
 * and `parseAtom` a single name or literal; the arguments of a call go back to `parse`. A parser
 * serves one expression, since its lexer cannot go back. All levels share `steps`, so nesting and
 * length use up the same limit.
 */
import { ExpressionLexer, type ExpressionToken, ExpressionTokenType } from './expression-lexer';
import type { BinaryExpression, Expression, FunctionCall, Identifier } from './syntax-tree';

/**
 * The limit for calls, members and operators in a tag, so that the recursive evaluation does not overflow the stack.
 */
const MAX_STEPS = 1000;

/** Parses one expression. Text after it in the tag is ignored. */
export class ExpressionParser {
  private readonly lexer: ExpressionLexer;
  private token: ExpressionToken;
  /** The number of calls, members and operators read so far. */
  steps = 0;

  constructor(text: string) {
    this.lexer = new ExpressionLexer(text);
    // The first token is read here, so an unexpected character can already throw in the
    // constructor.
    this.token = this.lexer.nextToken();
  }

  /** Parses a chain of operators, which all have the same precedence, from left to right. */
  parse(): Expression {
    let left = this.parsePrimary();
    while (this.token.type === ExpressionTokenType.Operator) {
      const operator = this.advance().value as BinaryExpression['operator'];
      // `'a' is 1 + 2` thus becomes `('a' is 1) + 2`, which renders `false2`.
      left = { type: 'BinaryExpression', operator, left, right: this.parsePrimary() };
      this.countStep();
    }
    return left;
  }

  private parsePrimary(): Expression {
    let primary = this.parseAtom();
    // Each round wraps what was read so far, so in `a.b(1).c` the last member is the outermost
    // node.
    while (true) {
      if (this.skip(ExpressionTokenType.Dot)) {
        primary = { type: 'MemberExpression', object: primary, property: this.parseIdentifier() };
      } else if (this.token.type === ExpressionTokenType.LParen) {
        primary = this.parseFunctionCall(primary);
      } else return primary;
      this.countStep();
    }
  }

  private parseAtom(): Expression {
    const { type, value } = this.token;
    switch (type) {
      case ExpressionTokenType.Identifier:
        return this.parseIdentifier();
      case ExpressionTokenType.String:
        this.advance();
        return { type: 'StringLiteral', value };
      case ExpressionTokenType.Number:
        this.advance();
        return { type: 'NumericLiteral', value: Number(value) };
      case ExpressionTokenType.EOF:
        throw new Error('Unexpected end of expression. Expected a value, variable, or function call.');
      default:
        throw new Error(`Unexpected token: '${value}'`);
    }
  }

  private parseIdentifier(): Identifier {
    const { type, value } = this.token;
    // The lexer delivers `is` as an operator, so `a.is` fails here as well.
    if (type !== ExpressionTokenType.Identifier) {
      throw new Error(`Expected an identifier, but got '${value}'`);
    }
    this.advance();
    return { type: 'Identifier', name: value };
  }

  private parseFunctionCall(callee: Expression): FunctionCall {
    // Counts before the arguments are read, so that `not(not(…` meets the limit on its way down
    // instead of overflowing the stack. `parsePrimary` counts the call again once it is complete.
    this.countStep();
    this.advance();
    const args: Expression[] = [];
    if (this.token.type !== ExpressionTokenType.RParen) {
      // After a comma another argument has to follow, so `f(a,)` fails in `parseAtom`.
      do args.push(this.parse());
      while (this.skip(ExpressionTokenType.Comma));
    }
    if (!this.skip(ExpressionTokenType.RParen)) throw new Error("Expected ')' or ',' in function call.");
    return { type: 'FunctionCall', callee, args };
  }

  private advance(): ExpressionToken {
    const token = this.token;
    this.token = this.lexer.nextToken();
    return token;
  }

  private skip(type: ExpressionTokenType): boolean {
    if (this.token.type !== type) return false;
    this.advance();
    return true;
  }

  private countStep() {
    if (++this.steps > MAX_STEPS) throw new Error('The expression is too long.');
  }
}
