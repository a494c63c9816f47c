import { type EditorDocument, richTextToMarkdown } from '#shared/documents/index';
import { proseForAi, stripAiHiddenSections } from '#shared/kept-from-ai';
import { bringIntoText } from '../../records/joined-documents';
import { rewriteText } from './rewriting';
import { comparing } from './rewriting/quotes';
import type { EditingCall } from './tool';

/** Ways in which a model reads a text, and writes it back. */
const readers = {
  plainWords: proseForAi,
  markdown: (text: EditorDocument) => richTextToMarkdown(stripAiHiddenSections(text)),
};
type Reads = keyof typeof readers;

/** The writer's texts as a model knows them: as it has last read them in this reply, or written them itself. */
export class KnownTexts {
  private readonly texts: Map<string, EditorDocument[]>;

  /** `attached`: what came with the question. */
  constructor(attached: ReadonlyMap<string, EditorDocument> = new Map()) {
    this.texts = new Map([...attached].map(([id, text]) => [id, [text]]));
  }

  /**
   * The text of a scene, a note or an entry, by its id. After a change there are two: as the model was told that it stands
   * now, and as it has written it.
   */
  note(id: string, ...texts: EditorDocument[]): void {
    this.texts.set(id, texts);
  }

  /** The one from which the model has gone on: it has taken up most of what stands in the first alone, or it has not. */
  behind(id: string, written: string, reads: Reads): EditorDocument | undefined {
    const [told, own] = this.texts.get(id) ?? [];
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

/** A stored text with what a model has read there and writes back, beside what the writer has changed since. */
export function rewriteKnownText(
  call: EditingCall,
  id: string,
  stored: EditorDocument,
  written: string,
  reads: Reads,
): EditorDocument {
  const read = readers[reads];
  const known = call.knownTexts.behind(id, written, reads) ?? stored;
  const present = read(stored);
  const hasNews = read(known) !== present;
  // Plain quotes alone are no change of the model's then.
  const isUnchanged = hasNews && comparing(present, written)(read(known)) === written;
  const own = isUnchanged ? known : rewriteText(hasNews ? known : stored, written, reads);
  const changed = hasNews ? (bringIntoText('scene', stored, [known, own]).text ?? stored) : own;
  noteChanged(call, id, changed, own);
  return changed;
}

/** The model is told how a text reads that it has changed. It may go on from its own words all the same. */
export function noteChanged(call: EditingCall, id: string, ...texts: EditorDocument[]): void {
  call.afterwards(async () => call.knownTexts.note(id, ...texts));
}
