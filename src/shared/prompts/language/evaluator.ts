import { builtInFunctions } from './built-in-functions';
import { RenderLimits } from './render-limits';
import {
  type BinaryExpression,
  type Expression,
  type FunctionCall,
  type Identifier,
  type IfStatement,
  type MemberExpression,
  type Program,
  type Statement,
  stringifyExpression,
} from './syntax-tree';
import { parseTemplate } from './template-parser';
import {
  memberOf,
  type ReadyValue,
  TemplateObject,
  type TemplateRecord,
  type TemplateValue,
  textOf,
} from './values';

export type TemplateContext = TemplateRecord | TemplateObject;

export interface RenderOptions {
  /** Throws at unknown names. Otherwise they stay in the text as written. */
  strict?: boolean;
  /** Reads a member of null as null instead of throwing. */
  nullSafeMemberAccess?: boolean;
  /** Returns the text of a component, if it exists. */
  promptResolver?: (name: string) => string | null | undefined;
  /** Called during long renders, to let the program do other work. */
  nextTurn?: () => Promise<unknown>;
  /** The values stored by `local`, which included components share. */
  _locals?: Map<string, ReadyValue>;
  /** The components that are being included, to detect recursion. */
  _includeStack?: ReadonlySet<string>;
  /** The limits for all texts of one request together. */
  limits?: RenderLimits;
}

/** A generator that yields promises and is resumed with their results. */
// biome-ignore lint/suspicious/noExplicitAny: each promise comes back as what it held
type Evaluation<Result> = Generator<Promise<unknown>, Result, any>;

/** Renders a syntax tree to text. Each render needs a new evaluator. */
export class TemplateEvaluator {
  private readonly locals: Map<string, ReadyValue>;
  private readonly limits: RenderLimits;
  private context: TemplateContext = {};

  constructor(private readonly options: RenderOptions = {}) {
    this.locals = options._locals ?? new Map();
    this.limits = options.limits ?? new RenderLimits();
  }

  /** Renders a template without asynchronous values; throws if it has any. */
  evaluate(program: Program, context: TemplateContext): string {
    const { done, value } = this.run(program, context).next();
    if (!done) throw new Error('This template has to wait for its values: render it with `renderAsync`.');
    return value;
  }

  async evaluateAsync(program: Program, context: TemplateContext): Promise<string> {
    const evaluation = this.run(program, context);
    let step = evaluation.next();
    while (!step.done) step = evaluation.next(await step.value);
    return step.value;
  }

  private run(program: Program, context: TemplateContext): Evaluation<string> {
    this.context = context;
    return this.evaluateProgram(program);
  }

  private get isStrict(): boolean {
    return this.options.strict ?? true;
  }

  /** The result for an unknown name: an error if strict, otherwise `value`. */
  private unknownValue(message: string, value?: ReadyValue): ReadyValue {
    if (this.isStrict) throw new Error(message);
    return value;
  }

  private *step(): Evaluation<void> {
    this.limits.countStep();
    if (this.options.nextTurn && this.limits.endsSlice()) yield this.options.nextTurn();
  }

  private *ready(value: TemplateValue): Evaluation<ReadyValue> {
    return value instanceof Promise ? yield value : value;
  }

  private *evaluateProgram({ body }: Program): Evaluation<string> {
    let text = '';
    for (const statement of body) text += yield* this.evaluateStatement(statement);
    return text;
  }

  private *evaluateStatement(node: Statement): Evaluation<string> {
    yield* this.step();
    switch (node.type) {
      case 'PlainText':
        return node.value;
      case 'Comment':
        return '';
      case 'IfStatement':
        return yield* this.evaluateIf(node);
      default: {
        const text = yield* this.write(node);
        this.limits.countText(text);
        return text;
      }
    }
  }

  private *evaluateIf({ test, consequent, alternate }: IfStatement): Evaluation<string> {
    if (yield* this.resolveAutoInvoke(yield* this.evaluateExpression(test))) {
      return yield* this.evaluateProgram(consequent);
    }
    if (!alternate) return '';
    return yield* alternate.type === 'Program'
      ? this.evaluateProgram(alternate)
      : this.evaluateStatement(alternate);
  }

  /** Writes an expression's value as text. A function without a call is called without arguments. */
  private *write(node: Expression): Evaluation<string> {
    let value = yield* this.resolveAutoInvoke(yield* this.evaluateExpression(node));
    if (isCallable(value)) value = yield* this.ready(value.call([]));
    if (value === undefined && !this.isStrict) return `{${stringifyExpression(node)}}`;
    return (yield* this.ready(textOf(value))) as string;
  }

  private *evaluateExpression(node: Expression): Evaluation<ReadyValue> {
    yield* this.step();
    switch (node.type) {
      case 'StringLiteral':
      case 'NumericLiteral':
        return node.value;
      case 'Identifier':
        return yield* this.evaluateIdentifier(node);
      case 'FunctionCall':
        return yield* this.evaluateCall(node);
      case 'BinaryExpression':
        return yield* this.evaluateBinary(node);
      case 'MemberExpression':
        return yield* this.evaluateMember(node);
    }
  }

  private *evaluateIdentifier({ name }: Identifier): Evaluation<ReadyValue> {
    const isOffered =
      this.context instanceof TemplateObject ? this.context.has(name) : Object.hasOwn(this.context, name);
    if (isOffered) return yield* this.ready(memberOf(this.context, name));
    return (
      builtInFunctions.get(name) ??
      this.unknownValue(`Variable or function '${name}' not found in the context.`)
    );
  }

  private *evaluateMember({ object, property: { name } }: MemberExpression): Evaluation<ReadyValue> {
    const owner = yield* this.evaluateExpression(object);
    if (owner !== null && owner !== undefined) return yield* this.ready(memberOf(owner, name));
    if (this.options.nullSafeMemberAccess) return null;
    return this.unknownValue(`Cannot access property '${name}' of a null or undefined value.`);
  }

  private *evaluateBinary({ operator, left, right }: BinaryExpression): Evaluation<ReadyValue> {
    const first = yield* this.evaluateExpression(left);
    const second = yield* this.evaluateExpression(right);
    const operands = [yield* this.prepareOperand(first), yield* this.prepareOperand(second)] as const;
    if (operator === 'is') return operands[0] === operands[1];
    const joined = `${yield* this.ready(textOf(operands[0]))}${yield* this.ready(textOf(operands[1]))}`;
    this.limits.countText(joined);
    return joined;
  }

  private *evaluateCall({ callee, args }: FunctionCall): Evaluation<ReadyValue> {
    if (callee.type === 'Identifier' && callee.name === 'include') return yield* this.include(args);
    if (callee.type === 'Identifier' && callee.name === 'local') return yield* this.local(args);
    const called = yield* this.evaluateExpression(callee);
    if (!isCallable(called)) {
      const name = stringifyExpression(callee);
      return this.unknownValue(
        called === undefined
          ? `Function '${name}' not found in the context.`
          : `'${name}' is not a function.`,
      );
    }
    const values: ReadyValue[] = [];
    for (const arg of args) {
      const value = yield* this.evaluateExpression(arg);
      // An argument without a value counts as missing, so that the function uses its default.
      if (value !== undefined) values.push(yield* this.prepareOperand(value));
    }
    const result = yield* this.ready(called.call(values));
    this.limits.countText(result);
    return result;
  }

  /** Renders a component with the names and values of the template that includes it. */
  private *include(args: Expression[]): Evaluation<ReadyValue> {
    const { promptResolver, _includeStack: stack } = this.options;
    if (!promptResolver) {
      return this.unknownValue("The 'include' function cannot be used without a promptResolver.", '');
    }
    const [name] = args;
    if (args.length !== 1 || name?.type !== 'StringLiteral') {
      throw new Error(
        `The 'include' function requires a single string literal argument (e.g., include("PromptName")).`,
      );
    }
    if (stack?.has(name.value)) throw new Error(`Recursive inclusion of prompt '${name.value}' detected.`);
    const text = promptResolver(name.value);
    if (text === undefined || text === null) {
      return this.unknownValue(`Included prompt '${name.value}' not found.`, '');
    }
    this.limits.countText(text);
    const evaluator = new TemplateEvaluator({
      ...this.options,
      _locals: this.locals,
      limits: this.limits,
      _includeStack: new Set(stack).add(name.value),
    });
    return yield* evaluator.run(parseTemplate(text), this.context);
  }

  private *local([key, value, ...more]: Expression[]): Evaluation<ReadyValue> {
    if (!key || more.length) throw new Error("The 'local' function requires 1 or 2 arguments.");
    if (key.type !== 'StringLiteral') {
      throw new Error("The first argument of 'local' must be a string literal key.");
    }
    if (!value) return this.locals.get(key.value);
    this.locals.set(key.value, yield* this.evaluateExpression(value));
    return '';
  }

  /** Prepares a value for an operation, and counts its text, since that is how a text can grow. */
  private *prepareOperand(value: ReadyValue): Evaluation<ReadyValue> {
    const used = yield* this.resolveAutoInvoke(value);
    this.limits.countText(used);
    return used;
  }

  private *resolveAutoInvoke(value: ReadyValue): Evaluation<ReadyValue> {
    return value instanceof TemplateObject && value.isAutoInvoked ? yield* this.ready(value.call([])) : value;
  }
}

function isCallable(value: ReadyValue): value is TemplateObject {
  return value instanceof TemplateObject && value.isCallable;
}
