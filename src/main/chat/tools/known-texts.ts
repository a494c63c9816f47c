import { mergeTexts } from './rewriting/merge';
import { comparing } from './rewriting/quotes';
import type { EditingCall } from './tool';

/** The writer's texts as a model knows them: as it has last read them in this reply, or written them itself. */
export class KnownTexts {
  private readonly texts = new Map<string, string[]>();

  /**
   * The text of a scene, a note or an entry, by its id. After a change there are two: as the model was told that it stands
   * now, and as it has written it.
   */
  note(id: string, ...texts: string[]): void {
    this.texts.set(id, texts);
  }

  /** The one from which the model has gone on: it has taken up most of what stands in the first alone, or it has not. */
  behind(id: string, written: string): string | undefined {
    const [told, own] = this.texts.get(id) ?? [];
    if (told === undefined || own === undefined) return told;
    const [news, changes] = [changedWords(own, told), changedWords(own, written)];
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

/** What a model writes back, with what the writer has changed since the model has read it. */
export function withNewsOf(call: EditingCall, id: string, written: string, present: string): string {
  const known = call.knownTexts.behind(id, written);
  if (known === undefined || known === present) return written;
  const compared = comparing(present, written);
  const merged = mergeTexts(compared(known), written, compared(present));
  return merged === compared(present) ? present : merged;
}

/** The model is told how a text reads that it has changed. It may go on from its own words all the same. */
export function noteChanged(call: EditingCall, id: string, text: string, written?: string | null): void {
  call.afterwards(async () => call.knownTexts.note(id, text, written ?? text));
}
