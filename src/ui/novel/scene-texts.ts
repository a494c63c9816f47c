import type { SceneText } from '#shared/channels/structure';
import { countWords, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { Signal } from '#shared/signal';
import { bridge } from '../shell/bridge';

export type SceneContent = EditorDocument | null;
export const isSameText = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

type Stamp = Pick<SceneText, 'id' | 'updatedAt'>;

interface KnownText {
  /** As the program has it. */
  stored: SceneContent;
  updatedAt: string;
  /** What the writer made of it since. */
  typed?: SceneContent;
  words: number;
}

/** The first piece is small, so that the writer can begin. */
const pieces = [2, 6, 12];
/** Of short scenes a screen holds a few. */
const inView = 4;
const countAfter = 300;

/**
 * The texts of the open novel. They are read in pieces, the nearest scene first, and read again only where the program
 * has a newer one. What the writer is typing always counts as the newest.
 */
export class SceneTexts {
  /** Of the whole novel; null until all of it has been read. */
  wordCount: number | null = null;
  private readonly known = new Map<string, KnownText>();
  private readonly changed = new Signal();
  private readonly uncounted = new Set<string>();
  private countTimer: ReturnType<typeof setTimeout> | undefined;
  private isWhole = false;
  private wanted: Stamp[] = [];
  private reading = Promise.resolve();

  constructor(private readonly request = (ids: string[]) => bridge.scenes.getTexts(ids)) {}

  readonly subscribe = this.changed.subscribe;

  /** Undefined until it has been read. */
  readonly stored = (sceneId: string): SceneContent | undefined => this.known.get(sceneId)?.stored;

  /** When the text was written that the page has read or saved last. */
  readonly dateOf = (sceneId: string): string | undefined => this.known.get(sceneId)?.updatedAt;

  /** Whether the same was read at another time. */
  isLike(other: SceneTexts): boolean {
    return isSameText([...this.known], [...other.known]);
  }

  readonly latest = (sceneId: string): SceneContent | undefined => {
    const text = this.known.get(sceneId);
    return text?.typed === undefined ? text?.stored : text.typed;
  };

  readonly wordsOf = (sceneIds: readonly string[]): number =>
    sceneIds.reduce((sum, id) => sum + (this.known.get(id)?.words ?? 0), 0);

  /** Reads what is missing or outdated of these scenes, and forgets all others. */
  read(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    return this.readWith(() => this.readPieces(), scenes, nearestTo);
  }

  /** Only what can be in view when the writer comes to this scene. */
  readAround(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    return this.readWith(() => this.readPiece(this.wanted.slice(0, inView)), scenes, nearestTo);
  }

  private readWith(readPieces: () => Promise<void>, scenes: readonly Stamp[], nearestTo?: string) {
    const ids = new Set(scenes.map(({ id }) => id));
    for (const id of this.known.keys()) if (!ids.has(id)) this.known.delete(id);
    const start = Math.max(
      scenes.findIndex(({ id }) => id === nearestTo),
      0,
    );
    this.wanted = scenes
      .map((scene, index) => ({ scene, distance: Math.abs(index - start) }))
      .sort((one, other) => one.distance - other.distance)
      .map(({ scene }) => scene);
    this.reading = this.reading.catch(() => undefined).then(readPieces);
    return this.reading;
  }

  typed(sceneId: string, content: SceneContent) {
    const text = this.known.get(sceneId);
    if (!text) return;
    text.typed = content;
    this.uncounted.add(sceneId);
    this.scheduleCount();
  }

  /** The program has this text by now, under a new time unless it had the same before. */
  saved(sceneId: string, content: SceneContent, updatedAt?: string) {
    const text = this.known.get(sceneId);
    if (!text) return;
    const counted = this.latest(sceneId);
    text.stored = content;
    text.updatedAt = updatedAt ?? text.updatedAt;
    if (text.typed === content) delete text.typed;
    if (this.latest(sceneId) === counted) this.tell();
    else this.count([sceneId]);
  }

  /** All that was typed has been saved, or was taken back before. */
  settled(sceneId: string) {
    const text = this.known.get(sceneId);
    if (text?.typed === undefined) return;
    delete text.typed;
    this.count([sceneId]);
  }

  /** An undo has put another text there, whatever was typed since. */
  restored({ id, content, updatedAt }: SceneText) {
    if (!this.known.has(id)) return;
    this.known.set(id, { stored: content, updatedAt, words: 0 });
    this.count([id]);
  }

  private async readPieces() {
    for (let round = 0; ; round += 1) {
      const outdated = this.wanted.filter(this.isOutdated);
      if (!outdated.length) break;
      await this.readPiece(outdated.slice(0, pieces[Math.min(round, pieces.length - 1)]));
    }
    this.isWhole = true;
    this.count([]);
  }

  private async readPiece(scenes: Stamp[]) {
    const piece = scenes.filter(this.isOutdated);
    if (!piece.length) return;
    const { data } = await this.request(piece.map(({ id }) => id));
    this.take(piece, data);
  }

  private readonly isOutdated = ({ id, updatedAt }: Stamp) => {
    const text = this.known.get(id);
    return !text || text.updatedAt < updatedAt;
  };

  private take(asked: Stamp[], texts: SceneText[]) {
    const answered = new Map(texts.map((text) => [text.id, text]));
    const isWanted = (id: string) => this.wanted.some((scene) => scene.id === id);
    // While the answer was on its way, scenes may have gone, and what was saved since is newer.
    const taken = asked.filter((scene) => isWanted(scene.id) && this.isOutdated(scene));
    for (const { id, updatedAt } of taken) {
      const before = this.known.get(id);
      const content = answered.get(id)?.content ?? null;
      // Another field of the scene may have changed: then the text stays the same object.
      const stored = before && isSameText(before.stored, content) ? before.stored : content;
      this.known.set(id, { stored, updatedAt, typed: before?.typed, words: 0 });
    }
    this.count(taken.map(({ id }) => id));
  }

  /** A few times a second at most, never for each key. */
  private scheduleCount() {
    this.countTimer ??= setTimeout(() => {
      this.countTimer = undefined;
      requestIdleCallback(() => this.count([...this.uncounted]), { timeout: 2000 });
    }, countAfter);
  }

  private count(sceneIds: string[]) {
    for (const id of sceneIds) {
      this.uncounted.delete(id);
      const text = this.known.get(id);
      if (text) text.words = wordsIn(this.latest(id));
    }
    if (this.isWhole) this.wordCount = this.wordsOf([...this.known.keys()]);
    this.tell();
  }

  private tell() {
    this.changed.emit();
  }
}

const wordsIn = (content: SceneContent | undefined) =>
  content ? countWords(docToPlainText(content, { excludeWordCountExcludedSections: true }), 'en') : 0;
