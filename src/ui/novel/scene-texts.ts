import type { SceneText } from '#shared/channels/structure';
import { countWords, type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { Signal } from '#shared/signal';
import { bridge } from '../kit/bridge';
import { isSameValue } from '../kit/records/same-value';

export type SceneContent = EditorDocument | null;

type Stamp = Pick<SceneText, 'id' | 'updatedAt'>;

interface KnownText {
  /** As the program has it. */
  stored: SceneContent;
  updatedAt: string;
  /** The text as the writer has changed it since. */
  typed?: SceneContent;
  words: number;
}

/** The first piece is small, so that the writer can begin. */
const pieces = [2, 6, 12];
/** Of short scenes a screen holds a few. */
const inView = 4;
const countAfter = 300;

/**
 * The texts of a novel. They are read in pieces, the nearest scene first, and read again only where the list of scenes
 * knows of a newer one. A text that comes takes the place of an older one alone, and what the writer is typing always
 * counts as the newest.
 */
export class SceneTexts {
  /** Of the whole novel; null until all of it has been read. */
  wordCount: number | null = null;
  /** Grows with every change. */
  edition = 0;
  private readonly known = new Map<string, KnownText>();
  private readonly begun = new Set<string>();
  private readonly changed = new Signal();
  private readonly uncounted = new Set<string>();
  private countTimer: ReturnType<typeof setTimeout> | undefined;
  private isWhole = false;
  private wanted: Stamp[] = [];
  private reading = Promise.resolve();

  constructor(private readonly request = (ids: string[]) => bridge.scenes.getTexts(ids)) {}

  readonly subscribe = this.changed.subscribe;

  /** The writer has just begun a scene here: it is there before the program has answered. */
  begin(id: string) {
    this.known.set(id, { stored: emptyText, updatedAt: new Date().toISOString(), words: 0 });
    this.begun.add(id);
    this.tell();
  }

  readonly isBegunHere = (id: string) => this.begun.has(id);

  /** Undefined until it has been read. */
  readonly stored = (sceneId: string): SceneContent | undefined => this.known.get(sceneId)?.stored;

  /** When the text was written that the page has read or saved last. */
  readonly dateOf = (sceneId: string): string | undefined => this.known.get(sceneId)?.updatedAt;

  readonly latest = (sceneId: string): SceneContent | undefined => {
    const text = this.known.get(sceneId);
    return text?.typed === undefined ? text?.stored : text.typed;
  };

  readonly wordsOf = (sceneIds: readonly string[]): number =>
    sceneIds.reduce((sum, id) => sum + (this.known.get(id)?.words ?? 0), 0);

  /** Reads what is missing or outdated of these scenes, and forgets all others. */
  read(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    this.want(scenes, nearestTo);
    this.reading = this.reading.catch(() => undefined).then(() => this.readPieces());
    return this.reading;
  }

  /** The scenes that can be in view when the writer comes to this one, whatever the list of scenes knows of them. */
  readAround(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    this.want(scenes, nearestTo);
    return this.readPiece(this.wanted.slice(0, inView));
  }

  private want(scenes: readonly Stamp[], nearestTo?: string) {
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
    // Another author's text may have come before the answer to the save.
    if (!updatedAt || updatedAt >= text.updatedAt) {
      text.stored = content;
      text.updatedAt = updatedAt ?? text.updatedAt;
    }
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
    const asked = new Set<Stamp>();
    for (let round = 0; ; round += 1) {
      const outdated = this.wanted.filter((scene) => this.isOutdated(scene) && !asked.has(scene));
      if (!outdated.length) break;
      const piece = outdated.slice(0, pieces[Math.min(round, pieces.length - 1)]);
      for (const scene of piece) asked.add(scene);
      await this.readPiece(piece);
    }
    this.isWhole = true;
    this.count([]);
  }

  private async readPiece(piece: Stamp[]) {
    if (!piece.length) return;
    const { data } = await this.request(piece.map(({ id }) => id));
    this.take(piece, data);
  }

  private readonly isOutdated = ({ id, updatedAt }: Stamp) => {
    const text = this.known.get(id);
    return !text || text.updatedAt < updatedAt;
  };

  private take(asked: Stamp[], answered: SceneText[]) {
    const texts = new Map(answered.map((text) => [text.id, text]));
    // While the answer was on its way, scenes may have gone, and what was saved since is newer.
    const news = asked
      .filter(({ id }) => this.wanted.some((scene) => scene.id === id))
      .map((scene): SceneText => texts.get(scene.id) ?? { ...scene, content: null })
      .filter(this.isOutdated);
    for (const { id, content, updatedAt } of news) {
      const before = this.known.get(id);
      // Another field of the scene may have changed: then the text stays the same object.
      const stored = before && isSameValue(before.stored, content) ? before.stored : content;
      this.known.set(id, { stored, updatedAt, typed: before?.typed, words: 0 });
    }
    if (news.length) this.count(news.map(({ id }) => id));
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
    this.edition += 1;
    this.changed.emit();
  }
}

const emptyText: EditorDocument = { type: 'doc', content: [{ type: 'paragraph' }] };

const novels = new Map<string, SceneTexts>();

/** All that read, show or save the texts of a novel share them, whichever page is on the screen. */
export function textsOf(novelId: string): SceneTexts {
  const texts = novels.get(novelId) ?? new SceneTexts();
  novels.set(novelId, texts);
  return texts;
}

/** Of a text that the writer goes on in, all but a few blocks have been counted before. */
const counted = new WeakMap<DocumentNode, number>();

const wordsIn = (content: SceneContent | undefined) =>
  (content?.content ?? []).reduce((sum, block) => sum + wordsInBlock(block), 0);

function wordsInBlock(block: DocumentNode): number {
  const text = { type: 'doc', content: [block] };
  const words =
    counted.get(block) ?? countWords(docToPlainText(text, { excludeWordCountExcludedSections: true }), 'en');
  counted.set(block, words);
  return words;
}
