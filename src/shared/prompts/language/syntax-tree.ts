/** The syntax tree of a template. */
export interface Program {
  type: 'Program';
  body: Statement[];
}

/**
 * An expression stands among the statements without a wrapper node, so code that switches on the
 * `type` of a statement meets the types of expressions too.
 */
export type Statement = PlainText | Comment | IfStatement | Expression;

interface PlainText {
  type: 'PlainText';
  value: string;
}

export interface Comment {
  type: 'Comment';
  value: string;
}

/**
 * `{#if a}x{#elseif b}y{#else}z{#endif}` gives a node for `a`, whose alternate is a node for `b`,
 * whose alternate is the Program with `z`.
 */
export interface IfStatement {
  type: 'IfStatement';
  test: Expression;
  consequent: Program;
  /** The part after `{#elseif` or `{#else}`. */
  alternate?: IfStatement | Program;
}

export type Expression =
  StringLiteral | NumericLiteral | Identifier | FunctionCall | BinaryExpression | MemberExpression;

interface StringLiteral {
  type: 'StringLiteral';
  value: string;
}

interface NumericLiteral {
  type: 'NumericLiteral';
  value: number;
}

export interface Identifier {
  type: 'Identifier';
  name: string;
}

export interface FunctionCall {
  type: 'FunctionCall';
  callee: Expression;
  args: Expression[];
}

export interface BinaryExpression {
  type: 'BinaryExpression';
  operator: 'is' | '+';
  left: Expression;
  right: Expression;
}

export interface MemberExpression {
  type: 'MemberExpression';
  object: Expression;
  property: Identifier;
}

/** The source text of an expression, with normalized spaces and quotes. */
export function stringifyExpression(node: Expression): string {
  // Each type in `Expression` has a case that returns, so nothing follows the switch. A new type
  // of node needs a case here.
  switch (node.type) {
    case 'StringLiteral':
      return `"${node.value}"`;
    case 'NumericLiteral':
      return String(node.value);
    case 'Identifier':
      return node.name;
    case 'FunctionCall':
      // The callee can be a member expression: a call of `novel.include` with the strings a and b
      // gives `novel.include("a", "b")`.
      return `${stringifyExpression(node.callee)}(${node.args.map(stringifyExpression).join(', ')})`;
    case 'BinaryExpression':
      return `${stringifyExpression(node.left)} ${node.operator} ${stringifyExpression(node.right)}`;
    case 'MemberExpression':
      return `${stringifyExpression(node.object)}.${node.property.name}`;
  }
}
