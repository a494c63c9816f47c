import type { Node } from '@tiptap/pm/model';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import type { Mappable } from '@tiptap/pm/transform';
import { Decoration } from '@tiptap/pm/view';
import type { GrammarFinding } from '#shared/records/textcheck';
import { punctuationRuleIds } from '#shared/textcheck/rules';
import { type CheckedText, placeInDocument } from './checked-text';
import { changedRanges, type DocumentChange, type DocumentRange, isWithin } from './transactions';
import { markViewportText, type ViewportMarks } from './viewport-marks';

/** A finding of the grammar check with its place in the document. */
export interface DecoratedGrammarFinding extends GrammarFinding, DocumentRange {
  /** The id of the finding within one check. */
  key: string;
  /**
   * False after the writer has changed its words. The finding is then hidden, and returns with the words after an undo.
   */
  isCurrent: boolean;
}

export const grammarCheckKey = new PluginKey<ViewportMarks<readonly DecoratedGrammarFinding[]>>(
  'grammarCheck',
);

/** Underlines the findings of the grammar check while their words are unchanged. */
export const GrammarCheck = markViewportText('grammarCheck', grammarCheckKey, {
  start: (): readonly DecoratedGrammarFinding[] => [],
  find: (_, findings, { from, to }) =>
    findings.filter((finding) => finding.isCurrent && finding.to >= from && finding.from <= to).map(mark),
  follow,
});

const mark = ({ from, to, ...finding }: DecoratedGrammarFinding) =>
  Decoration.inline(from, to, {
    class: 'grammar-check-finding',
    'data-grammar-key': finding.key,
    'data-grammar-rule-id': finding.ruleId,
    'data-grammar-from': String(from),
    'data-grammar-to': String(to),
    'data-grammar-text': finding.text,
    'data-grammar-kind': finding.kind,
    'data-grammar-explanation': finding.explanation,
    'data-grammar-replacement': finding.replacement,
    'data-grammar-replacements': JSON.stringify(finding.replacements),
  });

/** All visible findings of an editor, also those far from the screen. */
export const grammarFindingsIn = (state: EditorState): DecoratedGrammarFinding[] =>
  (grammarCheckKey.getState(state)?.source ?? []).filter(({ isCurrent }) => isCurrent);

const grammarFindingKey = ({ ruleId, start, end }: GrammarFinding) => `${ruleId}:${start}:${end}`;

/** Finds the places of a check's findings in the checked document. */
export function placeFindings(
  doc: Node,
  checked: CheckedText,
  findings: readonly GrammarFinding[],
): DecoratedGrammarFinding[] {
  return findings.flatMap((finding) => {
    const range = placeInDocument(checked, finding.start, finding.end);
    if (!range || isLeftOut(doc, finding.ruleId, range)) return [];
    return [{ ...finding, ...range, key: grammarFindingKey(finding), isCurrent: true }];
  });
}

/** Whether a finding is left out: the punctuation in beats is not checked, because they are notes to the AI. */
const isLeftOut = (doc: Node, ruleId: string, { from, to }: DocumentRange) =>
  punctuationRuleIds.includes(ruleId.trim().toUpperCase()) &&
  [from, to].some((position) => isWithin(doc.resolve(position), 'beat'));

/** Moves findings to their places in a changed document, and hides those whose words have changed. */
export function follow(findings: readonly DecoratedGrammarFinding[], { mapping, doc }: DocumentChange) {
  const changed = changedRanges({ mapping, doc });
  return findings.map((finding) => {
    const moved = move(finding, mapping);
    const isTouched = changed.some(({ from, to }) => from <= moved.to && to >= moved.from);
    return isTouched ? recheck(doc, moved) : moved;
  });
}

/**
 * Moves the place of a finding. Letters typed at its edges stay outside. Once its words have changed, typed letters are
 * included, so that an undo brings the words back into the place.
 */
function move(finding: DecoratedGrammarFinding, mapping: Mappable): DecoratedGrammarFinding {
  const inwards = finding.isCurrent ? 1 : -1;
  const from = mapping.map(finding.from, inwards);
  const to = Math.max(mapping.map(finding.to, -inwards), from);
  return from === finding.from && to === finding.to ? finding : { ...finding, from, to };
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ');

function recheck(doc: Node, finding: DecoratedGrammarFinding): DecoratedGrammarFinding {
  const { from, to, text } = finding;
  const between = (start: number, end: number) => doc.textBetween(start, end, '\n', '\n');
  const isInsideWord = (position: number) => /^[\p{L}\p{N}]{2}$/u.test(between(position - 1, position + 1));
  const isCurrent =
    to > from && oneLine(between(from, to)) === oneLine(text) && !isInsideWord(from) && !isInsideWord(to);
  return isCurrent === finding.isCurrent ? finding : { ...finding, isCurrent };
}
