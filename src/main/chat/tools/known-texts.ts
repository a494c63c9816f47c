import { withBlockIds } from '#shared/documents/block-ids';
import {
  docToPlainText,
  type EditorDocument,
  markdownTextToDoc,
  parseEditorDocument,
  plainTextToDoc,
  richTextToMarkdown,
} from '#shared/documents/index';
import { proseForAi, stripAiHiddenSections } from '#shared/kept-from-ai';
import type { LoreFieldValueContent } from '#shared/records/lore';
import { mergeIntoText } from '../../records/merge-documents';
import { same } from '../../records/patches';
import { keepHiddenSections } from './hidden-sections';
import { rewriteText } from './rewriting';
import { quoteNormalizer } from './rewriting/quotes';
import type { EditingCall } from './tool';

/** The formats in which a model reads and writes texts. */
const readers = {
  plainWords: proseForAi,
  markdown: (text: EditorDocument) => richTextToMarkdown(stripAiHiddenSections(text)),
};
type Format = keyof typeof readers;

/** The writer's texts as the model knows them: as it has last read or written them during this reply. */
export class KnownTexts {
  private readonly texts = new Map<string, EditorDocument[]>();

  constructor(private readonly parent?: KnownTexts) {}

  /** Makes the texts of a call known when it has succeeded. */
  commit(): void {
    for (const [id, texts] of this.texts) this.parent?.texts.set(id, texts);
  }

  /**
   * Remembers a text by its id. After a merge with the writer's changes there are two versions: the merged one, which the
   * model was told, and its own.
   */
  remember(id: string, ...texts: unknown[]): void {
    this.texts.set(id, texts.map(readStoredText));
  }

  rememberSummary(sceneId: string, summary: string | null | undefined): void {
    this.remember(summaryId(sceneId), plainTextToDoc(summary ?? ''));
  }

  rememberEntry({ id, description, fields }: EntryTexts): void {
    this.remember(id, description);
    for (const [fieldId, content] of Object.entries(fields ?? {}))
      if (content && 'textarea' in content) this.remember(detailId(id, fieldId), content.textarea.contents);
  }

  private find = (id: string): EditorDocument[] | undefined => this.texts.get(id) ?? this.parent?.find(id);

  /**
   * The version on which the model has based its next text. That is the merged one if the new text contains most of the
   * writer's changes in it, and otherwise the model's own.
   */
  findBase(id: string, written: string, format: Format): EditorDocument | undefined {
    const [merged, own] = this.find(id) ?? [];
    if (!merged || !own) return merged;
    const read = readers[format];
    const writersChanges = changedWords(read(own), read(merged));
    const newChanges = changedWords(read(own), written);
    let [all, repeated] = [0, 0];
    for (const [word, count] of writersChanges) {
      const newCount = newChanges.get(word) ?? 0;
      all += Math.abs(count);
      if (Math.sign(newCount) === Math.sign(count)) repeated += Math.min(Math.abs(newCount), Math.abs(count));
    }
    return repeated >= MIN_REPEATED * all ? merged : own;
  }
}

interface EntryTexts {
  id: string;
  description: string | null;
  /** The values of the custom details, by the detail's id. */
  fields?: Record<string, LoreFieldValueContent>;
}

const summaryId = (sceneId: string) => `${sceneId} summary`;
export const detailId = (entryId: string, fieldId: string) => `${entryId} ${fieldId}`;

/** Older texts of the lore are stored as Markdown. */
const readStoredText = (stored: unknown): EditorDocument =>
  withBlockIds(parseEditorDocument(stored) ?? markdownTextToDoc(richTextToMarkdown(stored)));

/** The share of the writer's changes that a new text must contain to count as based on the merged version. */
const MIN_REPEATED = 0.7;

/** Counts how often each word was added. Removed words have negative counts. */
function changedWords(before: string, after: string): Map<string, number> {
  const counts = new Map<string, number>();
  const count = (text: string, step: number) => {
    for (const word of text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
      counts.set(word, (counts.get(word) ?? 0) + step);
  };
  count(before, -1);
  count(after, 1);
  return counts;
}

/** A stored text that a model replaces. A new one has no id yet. */
interface ChangedText {
  id?: string;
  stored: unknown;
  format: Format;
}

/**
 * Replaces a stored text with the model's new one, which is plain text or a document. Changes that the writer has made
 * since the model has read the text are merged into it. Null stands for an empty text.
 */
export function rewriteKnownText(
  call: EditingCall,
  { id, stored, format }: ChangedText,
  newText: string | EditorDocument | null,
): EditorDocument | null {
  const read = readers[format];
  const present = readStoredText(stored);
  const rewrite = (text: EditorDocument) =>
    typeof newText === 'string' ? rewriteText(text, newText, format) : keepHiddenSections(text, newText);
  const written = typeof newText === 'string' ? newText : newText ? read(newText) : '';
  const base = id && call.changedTexts.findBase(id, written, format);
  // Hidden sections are unknown to the model. Both versions get the present ones, so that the merge sees no change there.
  const known = base ? keepHiddenSections(present, stripAiHiddenSections(base) as EditorDocument)! : present;
  // If the model would still read the same text, there is nothing to merge.
  const isUpToDate = typeof newText === 'string' ? read(known) === read(present) : same(known, present);
  if (isUpToDate) {
    const changed = rewrite(present);
    if (id) call.changedTexts.remember(id, changed);
    return changed;
  }
  // Many models write only plain quotes. A model that returns the text that it knows, except for its quotes, has changed
  // nothing.
  const isUnchanged =
    typeof newText === 'string' && quoteNormalizer(read(present), newText)(read(known)) === newText;
  const own = isUnchanged ? known : rewrite(known);
  // Scenes may contain all blocks of notes and lore texts, so their schema fits every text.
  const { text, isWhole } = mergeIntoText('scene', present, [known, own]);
  if (!isWhole) call.noteDisplaced();
  // The model is told the merged text, but may still continue with its own version.
  if (id) call.changedTexts.remember(id, text ?? present, own);
  return text ?? present;
}

/** Replaces the summary of a scene in the same way. It is plain text. */
export function rewriteKnownSummary(
  call: EditingCall,
  { id, summary }: { id: string; summary: string | null },
  newText: string | null | undefined,
): string | null | undefined {
  if (newText === undefined) return;
  const text = { id: summaryId(id), stored: plainTextToDoc(summary ?? ''), format: 'plainWords' } as const;
  const document = newText && plainTextToDoc(newText);
  const changed = rewriteKnownText(call, text, document || null);
  // Without a merge, the summary is stored exactly as the model has written it.
  return changed === document ? newText : docToPlainText(changed) || null;
}
