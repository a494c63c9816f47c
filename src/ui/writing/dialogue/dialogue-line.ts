import { findParentNodeClosestToPos } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import type { DialogueLineRequest } from '#shared/records/ai-requests';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { smartenText } from '../../editor/smart-punctuation';
import type { TrackedCaret } from '../../editor/tracked-caret';
import type { DocumentRange } from '../../editor/transactions';
import { texts } from '../../i18n';
import { bridge } from '../../kit/bridge';
import { announceKeptText } from '../beats/beat-writing';
import { isBeat } from '../rewrite/passages';
import { TextRun } from '../text-run';

export const dialogueKey = 'dialogue-line';

/**
 * The place of a line, which is a paragraph of its own. A caret in the middle of a paragraph splits it. The instructions
 * of a beat are no place for a line, so it is put below them.
 */
export function placeOfLine(doc: Node, caret: number): DocumentRange {
  const $caret = doc.resolve(Math.min(caret, doc.content.size));
  const beat = findParentNodeClosestToPos($caret, isBeat);
  const $at = beat ? doc.resolve(beat.pos + beat.node.nodeSize) : $caret;
  const { parent, parentOffset, pos } = $at;
  if (!parent.isTextblock) return { from: pos, to: pos };
  // An empty paragraph is replaced.
  if (!parent.content.size) return { from: $at.before(), to: $at.after() };
  const isAtEnd = parentOffset === parent.content.size;
  const place = isAtEnd ? $at.after() : parentOffset === 0 ? $at.before() : pos;
  return { from: place, to: place };
}

/** The text before and after the caret, without the sections that are hidden from models. */
export function textAroundCaret(doc: Node, caret: number) {
  const read = (part: Node) => docToPlainText(part.toJSON(), { excludeAiHiddenSections: true });
  return { textBeforeCursor: read(doc.cut(0, caret)), textAfterCursor: read(doc.cut(caret)) };
}

/** The first paragraph of the answer, in the novel's own punctuation. */
export function finalizeDialogueLine(written: string, settings: SpellcheckSettings | null): string {
  const paragraphs = written.replace(/\r\n?/g, '\n').split(/\n\s*\n/);
  const line = paragraphs.map((text) => text.replace(/\s+/g, ' ').trim()).find(Boolean) ?? '';
  return smartenText(line, settings);
}

interface DialogueLineOptions {
  caret: TrackedCaret;
  loreEntryId: string;
  promptId: string;
  spellcheckSettings: SpellcheckSettings | null;
  onFailed: () => void;
}

/** Asks a model for something that a character says at the caret. */
export function writeDialogueLine({
  caret,
  loreEntryId,
  promptId,
  spellcheckSettings,
  onFailed,
}: DialogueLineOptions) {
  const { editor, sceneId, from } = caret;
  const place = placeOfLine(editor.state.doc, from);
  const request: DialogueLineRequest = {
    sceneId,
    loreEntryId,
    promptId,
    inputValues: {},
    ...textAroundCaret(editor.state.doc, place.from),
  };
  return new TextRun({
    key: dialogueKey,
    editor,
    sceneId,
    findPlace: () => place,
    label: texts.translate('ai.generationControls.writingLine'),
    read(written): DocumentNode[] {
      const text = finalizeDialogueLine(written, spellcheckSettings);
      return [{ type: 'paragraph', content: [{ type: 'text', text }] }];
    },
    ask(callId, callbacks) {
      const unsubscribe = bridge.ai.generateDialogueLine(request, callbacks, { callId });
      return () => {
        unsubscribe();
        bridge.ai.abortDialogueLine({ callId });
      };
    },
    onKept: announceKeptText(sceneId, 'dialogue_line_insert'),
    onFailed,
  });
}
