import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { readPendingInput } from '../kit/library-internals';
import { pluginExtension } from './plugin-extension';
import {
  applySmartPunctuation,
  buildTypographyConfig,
  smartPunctuationForTypedChar,
  type TypographyConfig,
} from './smart-punctuation';
import { isWithin } from './transactions';

interface StyleAutocorrectOptions {
  /** Called for every typed character and every paste, so that changed settings apply at once. */
  getSettings: () => SpellcheckSettings | null;
  disabledInNodeTypes?: string[];
  enablePasteAutocorrect: boolean;
}

/** Adapts typed and pasted punctuation to the typography of the novel. */
export function styleAutocorrect({
  getSettings,
  disabledInNodeTypes = [],
  enablePasteAutocorrect,
}: StyleAutocorrectOptions) {
  const correct = (view: EditorView, from: number, to: number, text: string): boolean => {
    const settings = getSettings();
    const correction =
      settings && correctionOf(view.state, from, to, text, buildTypographyConfig(settings, 'typedInput'));
    if (!correction || isWithin(view.state.doc.resolve(from), ...disabledInNodeTypes)) return false;
    view.dispatch(correction.scrollIntoView());
    return true;
  };
  return pluginExtension('styleAutocorrect', () => ({
    props: {
      handleTextInput: (view, from, to, text) => !view.composing && correct(view, from, to, text),
      handleDOMEvents: {
        // A quotation mark can be a dead key. It is corrected when its composition has ended, because the browser would
        // insert it once more if it had changed before.
        compositionend(view, { data }) {
          queueMicrotask(() => {
            readPendingInput(view);
            const { doc, selection } = view.state;
            const start = selection.from - data.length;
            if (data && doc.textBetween(start, selection.from) === data)
              correct(view, start, start + 1, data[0]!);
          });
        },
      },
      transformPasted(slice, view) {
        const settings = enablePasteAutocorrect ? getSettings() : null;
        const { $from } = view.state.selection;
        if (!settings || isWithin($from, ...disabledInNodeTypes)) return slice;
        const before = slice.openStart ? $from.parent.textBetween(0, $from.parentOffset, '', '\n') : '';
        // A mark before a letter opens a quotation, even if the writer has not typed a space before it yet.
        const isQuotation = /^["“„«]\p{L}/u.test(slice.content.firstChild?.textContent ?? '');
        const config = buildTypographyConfig(settings, 'pastedText');
        return smartenPastedContent(slice, config, isQuotation ? `${before} ` : before);
      },
    },
  }));
}

function correctionOf(
  state: EditorState,
  from: number,
  to: number,
  typedText: string,
  config: TypographyConfig,
): Transaction | undefined {
  const start = state.doc.resolve(from);
  const end = state.doc.resolve(to);
  const before = start.parent.textBetween(Math.max(start.parentOffset - 2, 0), start.parentOffset, '', ' ');
  const after = end.parent.textBetween(
    end.parentOffset,
    Math.min(end.parentOffset + 1, end.parent.content.size),
    '',
    ' ',
  );
  const corrected = smartPunctuationForTypedChar({
    typedText,
    previousCharacter: before.at(-1),
    previousPreviousCharacter: before.at(-2),
    nextCharacter: after[0],
    textBefore: typedText === '"' ? start.parent.textBetween(0, start.parentOffset, '', ' ') : '',
    config,
  });
  if (corrected === null || corrected === typedText) return;
  const replacesApostrophe = corrected.length > typedText.length;
  const tr = state.tr.insertText(corrected, replacesApostrophe ? from - 1 : from, to);
  // A selection of the whole text would stay, and the next character would replace this one.
  return tr.selection.empty ? tr : tr.setSelection(Selection.atEnd(tr.doc));
}

/**
 * Corrects pasted text. The neighbours in the same block count too, so that a quotation mark after italic text closes,
 * and so does the text before the caret, where a quotation may be open.
 */
function smartenPastedContent(slice: Slice, config: TypographyConfig, before: string): Slice {
  const content = smartenFragment(slice.content, config, before);
  return content === slice.content ? slice : new Slice(content, slice.openStart, slice.openEnd);
}

function smartenFragment(fragment: Fragment, config: TypographyConfig, textBefore = ''): Fragment {
  const nodes: Node[] = [];
  let before = textBefore;
  let changed = false;
  fragment.forEach((node, _offset, index) => {
    const smart = node.isText
      ? smartenTextNode(node, config, before, fragment.maybeChild(index + 1)?.text?.[0])
      : node.copy(smartenFragment(node.content, config, index === 0 ? before : ''));
    before += node.text ?? '\n';
    changed ||= smart !== node;
    nodes.push(smart);
  });
  return changed ? Fragment.from(nodes) : fragment;
}

function smartenTextNode(node: Node, config: TypographyConfig, before?: string, after?: string): Node {
  const text = applySmartPunctuation(node.text!, config, { before, after });
  return text === node.text ? node : node.type.schema.text(text, node.marks);
}
