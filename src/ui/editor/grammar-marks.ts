import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { type EditorState, PluginKey } from '@tiptap/pm/state';
import type { Mappable } from '@tiptap/pm/transform';
import { Decoration } from '@tiptap/pm/view';
import type { GrammarFinding } from '#shared/records/textcheck';
import { punctuationRuleIds } from '#shared/textcheck/rules';
import { type CheckedText, placeInDocument } from './checked-text';
import { markNearText, type NearMarks } from './near-marks';
import { changedRanges, type DocumentChange, type DocumentRange } from './transactions';

/** A finding of the grammar check with its place in the document. */
export interface DecoratedGrammarFinding extends GrammarFinding, DocumentRange {
  /** Names it within one check. */
  key: string;
  /** False while its words are not those that were checked. It is shown again when they come back. */
  stands: boolean;
}

export const grammarCheckKey = new PluginKey<NearMarks<readonly DecoratedGrammarFinding[]>>('grammarCheck');

/** Marks what the grammar check found, for as long as its words stand there. */
export const GrammarCheck = Extension.create({
  name: 'grammarCheck',

  addProseMirrorPlugins: () => [
    markNearText(grammarCheckKey, {
      start: (): readonly DecoratedGrammarFinding[] => [],
      find: (_, findings, { from, to }) =>
        findings.filter((finding) => finding.stands && finding.to >= from && finding.from <= to).map(mark),
      follow,
    }),
  ],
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

/** All findings that stand in an editor, near the screen or not. */
export const grammarFindingsIn = (state: EditorState): DecoratedGrammarFinding[] =>
  (grammarCheckKey.getState(state)?.source ?? []).filter(({ stands }) => stands);

export const grammarFindingKey = ({ ruleId, start, end }: GrammarFinding) => `${ruleId}:${start}:${end}`;

/** Puts the findings of a check where their words stand in the document that was checked. */
export function placeFindings(
  doc: Node,
  checked: CheckedText,
  findings: readonly GrammarFinding[],
): DecoratedGrammarFinding[] {
  return findings.flatMap((finding) => {
    const place = placeInDocument(checked, finding.start, finding.end);
    if (!place || isLeftOut(doc, finding.ruleId, place)) return [];
    return [{ ...finding, ...place, key: grammarFindingKey(finding), stands: true }];
  });
}

/** A beat is a note to the AI: its punctuation is the writer's own affair. */
const isLeftOut = (doc: Node, ruleId: string, { from, to }: DocumentRange) =>
  punctuationRuleIds.includes(ruleId.trim().toUpperCase()) &&
  [from, to].some((position) => {
    const place = doc.resolve(position);
    return Array.from({ length: place.depth }, (_, depth) => place.node(depth + 1)).some(
      ({ type }) => type.name === 'beat',
    );
  });

/** Takes findings along from one document into the one that the writer has made of it. */
export const follow = (
  findings: readonly DecoratedGrammarFinding[],
  { mapping, doc }: DocumentChange,
  changed: readonly DocumentRange[] = changedRanges({ mapping, doc }),
) =>
  findings.map((finding) => {
    const moved = move(finding, mapping);
    const isTouched = changed.some(({ from, to }) => from <= moved.to && to >= moved.from);
    return isTouched ? lookAgain(doc, moved) : moved;
  });

/**
 * Letters typed at the edge of a finding stay outside. Once its words have changed, the place grows with what is typed
 * there, so that an undo brings them back into it.
 */
function move(finding: DecoratedGrammarFinding, mapping: Mappable): DecoratedGrammarFinding {
  const inwards = finding.stands ? 1 : -1;
  const from = mapping.map(finding.from, inwards);
  const to = Math.max(mapping.map(finding.to, -inwards), from);
  return from === finding.from && to === finding.to ? finding : { ...finding, from, to };
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ');

function lookAgain(doc: Node, finding: DecoratedGrammarFinding): DecoratedGrammarFinding {
  const { from, to, text } = finding;
  const between = (start: number, end: number) => doc.textBetween(start, end, '\n', '\n');
  const isInsideWord = (place: number) => /^[\p{L}\p{N}]{2}$/u.test(between(place - 1, place + 1));
  const stands =
    to > from && oneLine(between(from, to)) === oneLine(text) && !isInsideWord(from) && !isInsideWord(to);
  return stands === finding.stands ? finding : { ...finding, stands };
}
