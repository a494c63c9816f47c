/*
 * Walks the parsed template once and collects editor diagnostics for error nodes of the grammar,
 * for names and members that the schema lacks or that cannot be called, and for expressions that
 * the shared parser rejects. The walk picks the nodes, `checkPath` judges the first name of a
 * path, and `checkMember` follows the dots from there through the nested variables. They share the
 * `problems` array, which belongs to one call, so nothing is kept between runs.
 */
import type { Diagnostic } from '@codemirror/lint';
import type { EditorState } from '@codemirror/state';
import { IterMode, type SyntaxNode } from '@lezer/common';
import { ExpressionParser } from '#shared/prompts/language/expression-parser';
import { translateFailure } from '../../i18n/failures';
import { knownTamberPromptFunctions } from './functions';
import {
  isVariables,
  type TamberPromptEditorSchema,
  type Translate,
  type Variable,
  variableOf,
} from './schema';
import { parsedTree } from './template-language';

/** Finds syntax errors and unknown names in a template. */
export function findProblems(
  state: EditorState,
  schema: TamberPromptEditorSchema,
  translate: Translate,
): Diagnostic[] {
  const problems: Diagnostic[] = [];
  const textOf = ({ from, to }: { from: number; to: number }) => state.sliceDoc(from, to);
  const report = (
    { from, to }: { from: number; to: number },
    problem: string,
    values?: Record<string, string>,
    severity: Diagnostic['severity'] = 'error',
  ) => {
    // `problem` is the last part of a translation key, so a new kind of problem also needs a text
    // under `promptLanguage.problems`.
    const message = translate(`promptLanguage.problems.${problem}`, values);
    problems.push({ from, to, severity, message });
  };

  const isFunction = (name: string) =>
    knownTamberPromptFunctions.has(name) ||
    schema.functions.some(({ label, type }) => label === name && type === 'function');
  const isKnown = (name: string) =>
    isFunction(name) ||
    variableOf(schema.variables, name) !== undefined ||
    schema.functions.some(({ label }) => label === name);

  /** Checks a path such as `scene.previous.title(…)`, as far as its members are known. */
  const checkPath = (start: SyntaxNode) => {
    const name = textOf(start);
    if (!isKnown(name)) return report(start, 'unknown', { name });
    const value = variableOf(schema.variables, name);
    // A variable is callable only if its kind is 'function' or a function has the same name. So
    // `novel(…)` is reported, because `novel` is an object of members. A name found only in
    // `schema.functions` has no `value` and passes.
    if (isCalled(start) && value && value !== 'function' && !isFunction(name))
      return report(start, 'notCallable', { name });
    checkMember(start, value, { isFirst: true });
  };

  const checkMember = (owner: SyntaxNode, members: Variable | undefined, { isFirst = false } = {}) => {
    const dot = after(owner);
    const member = dot?.name === 'Dot' ? after(dot) : null;
    // Ends the path quietly if no member follows or the owner has no member list. `novel.title.x`
    // passes because `title` is the plain kind 'value', but `message.x` gets a warning because an
    // empty object still counts as a list.
    if (member?.name !== 'Identifier' || !isVariables(members)) return;
    const values = { property: textOf(member), owner: textOf(owner) };
    const value = variableOf(members, values.property);
    if (value && isCalled(member) && value !== 'function')
      return report(member, 'propertyNotCallable', values);
    if (value) return checkMember(member, value);
    // Deeper down, the schema does not list all members. An unknown one may be valid there.
    if (isFirst) report(member, 'noProperty', values, 'warning');
  };

  const checkExpression = (place: { from: number; to: number }) => {
    try {
      new ExpressionParser(textOf(place)).parse();
    } catch (error) {
      const message = translateFailure((error as Error).message);
      problems.push({ from: place.from, to: place.to, severity: 'error', message });
    }
  };

  parsedTree(state).iterate({
    mode: IterMode.IgnoreMounts | IterMode.IgnoreOverlays,
    enter: ({ type, name, node }) => {
      if (type.isError) {
        report(node, 'syntax');
        // The children of an error node are skipped, so names inside it are not reported a second
        // time.
        return false;
      }
      // A name after a dot is a member, which `checkMember` reaches from the start of its path.
      if (name === 'Identifier' && before(node)?.name !== 'Dot') checkPath(node);
      if (name === 'ExpressionContent' && !node.nextSibling?.type.isError) checkExpression(node);
      // An empty tag such as `{}` has no content to check, but no request with it can be sent.
      if (name === 'ExpressionBody' && node.firstChild?.name === 'ExpressionEnd')
        checkExpression({ from: node.from, to: node.from });
    },
  });
  return problems;
}

const after = (node: SyntaxNode) => skipSpace(node.nextSibling, 'nextSibling');
const before = (node: SyntaxNode) => skipSpace(node.prevSibling, 'prevSibling');

const isCalled = (node: SyntaxNode) => after(node)?.name === 'LParen';

function skipSpace(node: SyntaxNode | null, direction: 'nextSibling' | 'prevSibling') {
  return node?.name === 'Space' ? node[direction] : node;
}
