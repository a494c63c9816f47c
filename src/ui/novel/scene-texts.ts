import type { SceneText } from '#shared/channels/structure';
import {
  countWhitespaceWords,
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
} from '#shared/documents/index';
import { isSameValue } from '#shared/same-value';
import { Signal } from '#shared/signal';
import { bridge } from '../kit/bridge';

export type SceneContent = EditorDocument | null;

type Stamp = Pick<SceneText, 'id' | 'updatedAt'>;

interface KnownText {
  /** The text as the program has stored it. */
  stored: SceneContent;
  updatedAt: string;
  /** The text with the writer's unsaved changes, if any. */
  typed?: SceneContent;
}

/** The numbers of scenes per request. The first is small, so that the writer can start quickly. */
const requestSizes = [2, 6, 12];
/** The number of scenes that may be visible together. */
const scenesInView = 4;
/** The shortest time between two reports of what the writer types, in milliseconds. */
const typingInterval = 300;

/**
 * The texts of a novel. They are read in pieces, the nearest scene first, and again only if the list of scenes has a
 * newer date. A text never replaces a newer one, and unsaved changes of the writer always count as the newest.
 */
export class SceneTexts {
  /** The number of changes so far. */
  edition = 0;
  private readonly knownTexts = new Map<string, KnownText>();
  /** The scenes that were created on this page. */
  private readonly created = new Set<string>();
  private readonly changed = new Signal();
  private typingTimer: ReturnType<typeof setTimeout> | undefined;
  private hasReadAll = false;
  private wantedScenes: Stamp[] = [];
  private reading = Promise.resolve();

  constructor(private readonly getTexts = (ids: string[]) => bridge.scenes.getTexts(ids)) {}

  readonly subscribe = this.changed.subscribe;

  /** Adds the empty text of a new scene, before the program has stored it. */
  begin(id: string) {
    this.knownTexts.set(id, { stored: emptyText, updatedAt: new Date().toISOString() });
    this.created.add(id);
    this.notify();
  }

  readonly isCreatedHere = (id: string) => this.created.has(id);

  /** The stored text; undefined until it has been read. */
  readonly stored = (sceneId: string): SceneContent | undefined => this.knownTexts.get(sceneId)?.stored;

  /** The date of the stored text. */
  readonly dateOf = (sceneId: string): string | undefined => this.knownTexts.get(sceneId)?.updatedAt;

  readonly latest = (sceneId: string): SceneContent | undefined => {
    const text = this.knownTexts.get(sceneId);
    return text?.typed === undefined ? text?.stored : text.typed;
  };

  readonly wordsOf = (sceneIds: readonly string[]): number =>
    sceneIds.reduce((sum, id) => sum + wordsIn(this.latest(id)), 0);

  /** The word count of the novel; null until all texts have been read. */
  get wordCount(): number | null {
    return this.hasReadAll ? this.wordsOf([...this.knownTexts.keys()]) : null;
  }

  /** Reads the missing and outdated texts of these scenes. All other texts are removed. */
  read(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    this.want(scenes, nearestTo);
    // The caller of the earlier read handles its error.
    this.reading = this.reading.catch(() => undefined).then(() => this.readOutdated());
    return this.reading;
  }

  /** Reads only the texts that are visible together with a scene. */
  readAround(scenes: readonly Stamp[], nearestTo?: string): Promise<void> {
    this.want(scenes, nearestTo);
    return this.request(this.wantedScenes.slice(0, scenesInView));
  }

  /** Removes the texts of all other scenes, and orders these by their distance from one of them. */
  private want(scenes: readonly Stamp[], nearestTo?: string) {
    const ids = new Set(scenes.map(({ id }) => id));
    for (const id of this.knownTexts.keys()) if (!ids.has(id)) this.knownTexts.delete(id);
    const start = Math.max(
      scenes.findIndex(({ id }) => id === nearestTo),
      0,
    );
    this.wantedScenes = scenes
      .map((scene, index) => ({ scene, distance: Math.abs(index - start) }))
      .sort((one, other) => one.distance - other.distance)
      .map(({ scene }) => scene);
  }

  typed(sceneId: string, content: SceneContent) {
    const text = this.knownTexts.get(sceneId);
    if (!text) return;
    text.typed = content;
    // Reporting every key would slow down typing.
    this.typingTimer ??= setTimeout(() => {
      this.typingTimer = undefined;
      requestIdleCallback(() => this.notify(), { timeout: 2000 });
    }, typingInterval);
  }

  /** Call it when the program has saved a text. Without a new date, the text was the same as before. */
  saved(sceneId: string, content: SceneContent, updatedAt?: string) {
    const text = this.knownTexts.get(sceneId);
    if (!text) return;
    // A newer text of another author may have arrived before the answer to the save.
    if (!updatedAt || updatedAt >= text.updatedAt) {
      text.stored = content;
      text.updatedAt = updatedAt ?? text.updatedAt;
    }
    if (text.typed === content) delete text.typed;
    this.notify();
  }

  /** Call it when a scene has no unsaved changes left. */
  settled(sceneId: string) {
    const text = this.knownTexts.get(sceneId);
    if (text?.typed === undefined) return;
    delete text.typed;
    this.notify();
  }

  /** Replaces a text after an undo, including unsaved changes. */
  restored({ id, content, updatedAt }: SceneText) {
    if (!this.knownTexts.has(id)) return;
    this.knownTexts.set(id, { stored: content, updatedAt });
    this.notify();
  }

  private async readOutdated() {
    // Each text is requested once. If its date stayed older than the one in the list, the loop would never end.
    const requested = new Set<Stamp>();
    for (let round = 0; ; round += 1) {
      const outdated = this.wantedScenes.filter((scene) => this.isOutdated(scene) && !requested.has(scene));
      if (!outdated.length) break;
      const next = outdated.slice(0, requestSizes[Math.min(round, requestSizes.length - 1)]);
      for (const scene of next) requested.add(scene);
      await this.request(next);
    }
    this.hasReadAll = true;
    this.notify();
  }

  private async request(scenes: Stamp[]) {
    if (!scenes.length) return;
    const { data } = await this.getTexts(scenes.map(({ id }) => id));
    this.storeAnswer(scenes, data);
  }

  private readonly isOutdated = ({ id, updatedAt }: Stamp) => {
    const text = this.knownTexts.get(id);
    return !text || text.updatedAt < updatedAt;
  };

  private storeAnswer(requested: Stamp[], answer: SceneText[]) {
    const texts = new Map(answer.map((text) => [text.id, text]));
    // During the request, scenes may have been deleted, and saves may have made other answers outdated.
    const newer = requested
      .filter(({ id }) => this.wantedScenes.some((scene) => scene.id === id))
      .map((scene): SceneText => texts.get(scene.id) ?? { ...scene, content: null })
      .filter(this.isOutdated);
    for (const { id, content, updatedAt } of newer) {
      const before = this.knownTexts.get(id);
      // The date also changes with other fields of the scene. An equal text keeps its object, so that no editor
      // updates.
      const stored = before && isSameValue(before.stored, content) ? before.stored : content;
      this.knownTexts.set(id, { stored, updatedAt, typed: before?.typed });
    }
    // Counting all words only when the last text has arrived would make the next key wait.
    this.wordsOf(newer.map(({ id }) => id));
    if (newer.length) this.notify();
  }

  private notify() {
    this.edition += 1;
    this.changed.emit();
  }
}

const emptyText: EditorDocument = { type: 'doc', content: [{ type: 'paragraph' }] };

const novels = new Map<string, SceneTexts>();

/** The texts of a novel, shared by all pages. */
export function textsOf(novelId: string): SceneTexts {
  const texts = novels.get(novelId) ?? new SceneTexts();
  novels.set(novelId, texts);
  return texts;
}

/** The word counts of texts and of their blocks. While the writer types, all except a few stay the same objects. */
const wordsByPart = new WeakMap<object, number>();

function cachedWordCount(part: object, count: () => number): number {
  const wordCount = wordsByPart.get(part) ?? count();
  wordsByPart.set(part, wordCount);
  return wordCount;
}

const wordsIn = (content: SceneContent | undefined): number =>
  content
    ? cachedWordCount(content, () =>
        (content.content ?? []).reduce((sum, block) => sum + wordsInBlock(block), 0),
      )
    : 0;

const wordsInBlock = (block: DocumentNode): number =>
  cachedWordCount(block, () => {
    const text = { type: 'doc', content: [block] };
    return countWhitespaceWords(docToPlainText(text, { excludeWordCountExcludedSections: true }));
  });
