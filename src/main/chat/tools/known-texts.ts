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
import { comparing } from './rewriting/quotes';
import type { EditingCall } from './tool';

/** Ways in which a model reads a text, and writes it back. */
const readers = {
  plainWords: proseForAi,
  markdown: (text: EditorDocument) => richTextToMarkdown(stripAiHiddenSections(text)),
};
type Reads = keyof typeof readers;

/** The writer's texts as a model knows them: as it was last told them for this reply, or has written them itself. */
export class KnownTexts {
  private readonly texts = new Map<string, EditorDocument[]>();

  constructor(private readonly earlier?: KnownTexts) {}

  /** Adds these texts to the earlier ones. */
  addToEarlier(): void {
    for (const [id, texts] of this.texts) this.earlier?.texts.set(id, texts);
  }

  /**
   * A scene, a note, or a text of the codex, by its id. After a change there are two: as the model was told that it stands
   * now, and as it has written it.
   */
  note(id: string, ...texts: unknown[]): void {
    this.texts.set(id, texts.map(readStoredText));
  }

  noteSummary(sceneId: string, summary: string | null | undefined): void {
    this.note(summaryId(sceneId), plainTextToDoc(summary ?? ''));
  }

  noteEntry({ id, description, fields }: EntryTexts): void {
    this.note(id, description);
    for (const [fieldId, content] of Object.entries(fields ?? {}))
      if (content && 'textarea' in content) this.note(detailId(id, fieldId), content.textarea?.contents);
  }

  private find = (id: string): EditorDocument[] | undefined => this.texts.get(id) ?? this.earlier?.find(id);

  /** The one from which the model has gone on: it has taken up most of what stands in the first alone, or it has not. */
  behind(id: string, written: string, reads: Reads): EditorDocument | undefined {
    const [told, own] = this.find(id) ?? [];
    if (!told || !own) return told;
    const read = readers[reads];
    const [news, changes] = [changedWords(read(own), read(told)), changedWords(read(own), written)];
    let [all, taken] = [0, 0];
    for (const [word, count] of news) {
      const same = changes.get(word) ?? 0;
      all += Math.abs(count);
      if (Math.sign(same) === Math.sign(count)) taken += Math.min(Math.abs(same), Math.abs(count));
    }
    return taken >= MOST * all ? told : own;
  }
}

interface EntryTexts {
  id: string;
  description: string | null;
  /** Its details, by their ids. */
  fields?: Record<string, LoreFieldValueContent>;
}

const summaryId = (sceneId: string) => `${sceneId} summary`;
export const detailId = (entryId: string, fieldId: string) => `${entryId} ${fieldId}`;

/** Texts of the codex may still be stored as Markdown. */
export const readStoredText = (stored: unknown): EditorDocument =>
  parseEditorDocument(stored) ?? markdownTextToDoc(richTextToMarkdown(stored));

const MOST = 0.7;

/** How many of each word have come, or gone. */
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

/** A text that a model changes. One that is new has no id yet. */
export interface ChangedText {
  id?: string;
  stored: unknown;
  reads: Reads;
}

/**
 * A model writes words or a document in the place of a text. They go beside what the writer has changed there since it has
 * read that. Null clears the text, and is the answer when nothing is left.
 */
export function rewriteKnownText(
  call: EditingCall,
  { id, stored, reads }: ChangedText,
  given: string | EditorDocument | null,
): EditorDocument | null {
  const read = readers[reads];
  const present = readStoredText(stored);
  const rewrite = (text: EditorDocument) =>
    typeof given === 'string' ? rewriteText(text, given, reads) : keepHiddenSections(text, given);
  const written = typeof given === 'string' ? given : given ? read(given) : '';
  const behind = id && call.changedTexts.behind(id, written, reads);
  // The model has not read the hidden sections. They belong to every version as they are now, or they would count as new.
  const known = behind
    ? keepHiddenSections(present, stripAiHiddenSections(behind) as EditorDocument)!
    : present;
  const isPresent = typeof given === 'string' ? read(known) === read(present) : same(known, present);
  if (isPresent) {
    const changed = rewrite(present);
    if (id) call.changedTexts.note(id, changed);
    return changed;
  }
  // Plain quotes alone are no change of the model's then.
  const isUnchanged = given === written && comparing(read(present), given)(read(known)) === given;
  const own = isUnchanged ? known : rewrite(known);
  const { text, isWhole } = mergeIntoText('scene', present, [known, own]);
  if (!isWhole) call.noteDisplaced();
  // The model is told how the text reads now. It may go on from its own words all the same.
  if (id) call.changedTexts.note(id, text ?? present, own);
  return text ?? present;
}

/** The same for the summary of a scene, which is words alone. */
export function rewriteKnownSummary(
  call: EditingCall,
  { id, summary }: { id: string; summary: string | null },
  given: string | null | undefined,
): string | null | undefined {
  if (given === undefined) return;
  const text = { id: summaryId(id), stored: plainTextToDoc(summary ?? ''), reads: 'plainWords' } as const;
  const document = given && plainTextToDoc(given);
  const changed = rewriteKnownText(call, text, document || null);
  return changed === document ? given : docToPlainText(changed) || null;
}
