/// <reference path="./grammar.d.ts" />
import { ensureSyntaxTree, foldInside, foldNodeProp, LRLanguage, syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { parseMixed, type Tree } from '@lezer/common';
import { styleTags, tags } from '@lezer/highlight';
import { parser as markupParser } from '@lezer/html';
import { parser } from './template.grammar';

const highlighting = styleTags({
  'IfStart Elseif Else Endif': tags.keyword,
  'CommentStart CommentEnd': tags.blockComment,
  CommentContent: tags.comment,
  'ExpressionStart ExpressionEnd': tags.brace,
  'LParen RParen': tags.paren,
  'Comma Colon': tags.separator,
  Dot: tags.derefOperator,
  Identifier: tags.variableName,
  Number: tags.number,
  String: tags.string,
  'Operator IsOperator': tags.operator,
});

/** Parses all text between the tags as one document, because an HTML element may contain tags of the template. */
const withMarkup = parseMixed((node) =>
  node.type.isTop ? { parser: markupParser, overlay: ({ name }) => name === 'Markup' } : null,
);

export const tamberPromptLanguage = LRLanguage.define({
  name: 'tamberprompt',
  parser: parser.configure({
    props: [highlighting, foldNodeProp.add({ 'IfStatement Comment': foldInside })],
    wrap: withMarkup,
  }),
});

/** The time in milliseconds that `parsedTree` may take. After that, it returns the part that is parsed. */
const longestParsing = 100;

/** The syntax tree up to a position. The editor parses in the background, so its own tree may lack the latest text. */
export const parsedTree = (state: EditorState, upTo = state.doc.length): Tree =>
  ensureSyntaxTree(state, upTo, longestParsing) ?? syntaxTree(state);

/** Settings for the whole document, including the HTML in it. */
export const tamberPromptLanguageData = {
  closeBrackets: { brackets: ['(', '"', "'", '{'] },
  commentTokens: { block: { open: '{!', close: '!}' } },
};
