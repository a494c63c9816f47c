import { mergeTexts } from './rewriting/merge';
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

  /** The one from which the model has gone on. */
  behind(id: string, written: string): string | undefined {
    const [first, ...others] = this.texts.get(id) ?? [];
    return others.reduce(
      (nearest, text) =>
        countDifferences(text, written) < countDifferences(nearest!, written) ? text : nearest,
      first,
    );
  }
}

/** How many words only one of the texts has. */
function countDifferences(one: string, other: string): number {
  const counts = new Map<string, number>();
  const count = (text: string, step: number) => {
    for (const word of text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
      counts.set(word, (counts.get(word) ?? 0) + step);
  };
  count(one, 1);
  count(other, -1);
  return [...counts.values()].reduce((sum, difference) => sum + Math.abs(difference), 0);
}

/** What a model writes back, with what the writer has changed since the model has read it. */
export function withNewsOf(call: EditingCall, id: string, written: string, present: string): string {
  const known = call.knownTexts.behind(id, written);
  return known === undefined || known === present ? written : mergeTexts(known, written, present);
}

/** The model is told how a text reads that it has changed. It may go on from its own words all the same. */
export function noteChanged(call: EditingCall, id: string, text: string, written?: string | null): void {
  call.afterwards(async () => call.knownTexts.note(id, text, written ?? text));
}
