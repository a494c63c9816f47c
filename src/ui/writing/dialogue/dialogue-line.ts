import type { Node } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import type { DialogueLineRequest } from '#shared/records/ai-requests';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { smartenText } from '../../editor/smart-punctuation';
import type { TrackedCaret } from '../../editor/tracked-caret';
import type { DocumentRange } from '../../editor/transactions';
import { texts } from '../../i18n';
import { bridge } from '../../kit/bridge';
import { announceAcceptedText } from '../beats/beat-writing';
import { TextRun } from '../text-run';

export const dialogueKey = 'dialogue-line';

/** The place of a line, which is a paragraph of its own. A caret in the middle of a paragraph splits it. */
export function placeOfLine(doc: Node, caret: number): DocumentRange {
  const $caret = Selection.near(doc.resolve(Math.min(caret, doc.content.size))).$from;
  const { parent, parentOffset, pos } = $caret;
  // An empty paragraph is replaced.
  if (!parent.content.size) return { from: $caret.before(), to: $caret.after() };
  const isAtEnd = parentOffset === parent.content.size;
  const place = isAtEnd ? $caret.after() : parentOffset === 0 ? $caret.before() : pos;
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
  const request: DialogueLineRequest = {
    sceneId,
    loreEntryId,
    promptId,
    inputValues: {},
    ...textAroundCaret(editor.state.doc, from),
  };
  return new TextRun({
    key: dialogueKey,
    editor,
    findPlace: (doc) => placeOfLine(doc, from),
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
    onAccepted: announceAcceptedText(sceneId, 'dialogue_line_insert'),
    onFailed,
  });
}
