import { mergeTexts } from './rewriting/merge';
import type { EditingCall } from './tool';

/** The writer's texts as a model knows them: as it has last read them in this reply, or written them itself. */
export class KnownTexts {
  private readonly texts = new Map<string, string>();

  /** The text of a scene, a note or an entry, by its id. */
  note(id: string, text: string): void {
    this.texts.set(id, text);
  }

  get(id: string): string | undefined {
    return this.texts.get(id);
  }
}

/** What a model writes back, with what the writer has changed since the model has read it. */
export function withNewsOf(call: EditingCall, id: string, written: string, present: string): string {
  const known = call.knownTexts.get(id);
  call.afterwards(async () => call.knownTexts.note(id, written));
  return known === undefined || known === present ? written : mergeTexts(known, written, present);
}
