/*
 * Offers completions for the template language, depending on where the caret is. The syntax tree
 * decides first: inside an expression it offers members after a dot and otherwise all known names;
 * outside, it offers tags once a brace is typed or when completion is asked for. The lists of
 * names and tags are built once per source, while members are looked up at each call by walking
 * the schema along the typed path. Returning null means that nothing is offered.
 */
import type { Completion, CompletionContext, CompletionSource } from '@codemirror/autocomplete';
import type { EditorView } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { builtInFunctionCompletions } from './functions';
import {
  isVariables,
  type TamberPromptCompletionItem,
  type TamberPromptEditorSchema,
  type Translate,
  type Variables,
  variableOf,
} from './schema';
import { parsedTree } from './template-language';

/** Completes tags, names, and the members of a name after a dot. */
export function tamberPromptCompletionSource(
  schema: TamberPromptEditorSchema,
  translate: Translate,
): CompletionSource {
  const variables: Completion[] = schema.listsVariables
    ? listedNames(schema.variables).map((label) => ({ label, type: 'variable' }))
    : [];
  const documented = [...builtInFunctionCompletions(translate), ...schema.functions].map(describe);
  const names = [...variables, ...documented];
  const keywords = keywordCompletions(translate);
  return (context) => {
    // The side -1 picks the node that ends at the caret, so a name just typed is found and not
    // whatever follows it.
    const node = parsedTree(context.state, context.pos).resolveInner(context.pos, -1);
    if (isInExpression(node)) {
      if (isInString(node, context)) return null;
      if (context.matchBefore(/\.\s*\w*/)) return completeMember(schema.variables, context);
      return { from: context.matchBefore(/\w+/)?.from ?? context.pos, options: names, validFor: /^\w*$/ };
    }
    const tag = context.matchBefore(/\{(?:#[a-z]*|!)?/);
    if (!tag && !context.explicit) return null;
    return {
      from: tag?.from ?? context.pos,
      options: [...keywords, ...variables],
      validFor: /^\{(?:#[a-z]*|!)?$/,
    };
  };
}

/** Shows the parts of a description that are in backticks as code. */
function describe({ info, ...item }: TamberPromptCompletionItem): Completion {
  if (!info) return item;
  // Runs when the panel is shown. Splitting at the backticks puts code at the odd places: ``Use
  // `local` here`` gives `Use `, `local` and ` here`, so the middle part becomes a `code` element.
  // The text is set as `textContent`, so angle brackets in it are not read as markup.
  const show = () => {
    const panel = document.createElement('div');
    info.split('`').forEach((text, index) => {
      const part = document.createElement(index % 2 ? 'code' : 'span');
      part.textContent = text;
      panel.append(part);
    });
    return panel;
  };
  return { ...item, info: show };
}

const listedNames = (variables: Variables) =>
  Object.keys(variables).filter((name) => variables[name] !== 'unlisted');

function isInExpression(node: SyntaxNode | null): boolean {
  for (let at = node; at; at = at.parent) if (at.name === 'ExpressionContent') return true;
  return false;
}

/**
 * A caret right after a closed string is outside it. In `"to"` the caret before the last quote is
 * inside; after it, `pos` equals `to` and the quotes match, so it is outside. A lone `"` has
 * length 1 and counts as open.
 */
function isInString({ name, from, to }: SyntaxNode, { pos, state }: CompletionContext): boolean {
  if (name !== 'String') return false;
  const isClosed = to - from > 1 && state.sliceDoc(from, from + 1) === state.sliceDoc(to - 1, to);
  return pos < to || !isClosed;
}

/** Completes a member, as in `scene.previous.ti`. */
function completeMember(variables: Variables, context: CompletionContext) {
  const path = context.matchBefore(/[A-Za-z_]\w*(?:\s*\.\s*\w*)+/);
  if (!path) return null;
  // `scene.previous.ti` splits into the owners `scene` and `previous` and the prefix `ti`. The
  // loop steps from one owner to the next and gives up at a name that is unknown or has no
  // members. The result then replaces the last two characters.
  const names = path.text.split('.').map((name) => name.trim());
  const prefix = names.pop()!;
  let owner = variables;
  for (const name of names) {
    const next = variableOf(owner, name);
    if (!isVariables(next)) return null;
    owner = next;
  }
  const options = listedNames(owner).map((label) => ({ label, type: 'property' }));
  return options.length ? { from: context.pos - prefix.length, options, validFor: /^\w*$/ } : null;
}

function keywordCompletions(translate: Translate): Completion[] {
  const keyword = (label: string, detail: string): Completion => ({
    label,
    type: 'keyword',
    detail: translate(`promptLanguage.keywords.${detail}`),
    ...(label.endsWith('}') && { apply: applyWholeTag }),
  });
  // The boost keeps this order in the list.
  return [
    keyword('{#if', 'condition'),
    keyword('{#elseif', 'condition'),
    keyword('{#else}', 'condition'),
    keyword('{#endif}', 'end'),
    keyword('{!', 'comment'),
  ].map((option, index) => ({ ...option, boost: -index }));
}

/** Inserts a whole tag. The editor may have inserted the closing brace already, so that one is replaced. */
function applyWholeTag(view: EditorView, { label }: Completion, from: number, to: number) {
  // Completing `{#e` in `{#e}` to `{#else}` takes the brace after the caret along; otherwise the
  // text would end in `}}`.
  const end = view.state.sliceDoc(to, to + 1) === '}' ? to + 1 : to;
  view.dispatch({
    changes: { from, to: end, insert: label },
    selection: { anchor: from + label.length },
    userEvent: 'input.complete',
  });
}
