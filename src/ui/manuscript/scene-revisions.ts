import type { SceneRevisionCreateInput, SceneRevisionSource } from '#shared/records/revisions';
import { bridge } from '../kit/bridge';
import type { SceneContent } from '../novel/scene-texts';

const afterLastChange = 30_000;
const afterLeaving = 1500;
/** Two keys mark a whole scene, and the next letter takes its place. */
const muchText = 500;

interface SceneText {
  sceneId: string;
  latest: () => SceneContent;
  /** Stores what is not saved yet; fails when that fails. */
  save: () => Promise<unknown>;
  /** Stores a text that is already about to change. */
  saveAsItWas: () => Promise<unknown>;
  /** Sends a request after those about this text that were sent before, and before any that follow. */
  inTurn: <Answer>(request: () => Promise<Answer>) => Promise<Answer>;
  /** A revision is also a step of the story's undo history. */
  onKept: () => void;
}

type RevisionStep = Pick<SceneRevisionCreateInput, '__undoGroupId' | '__continues'>;

interface AppliedChange {
  undoGroupId: string;
  textBefore: SceneContent;
  /** The change before, of which this is the next part. */
  continues?: string;
}

/**
 * Keeps the scene's history: one revision when the writer pauses, leaves the scene or has taken a text of the AI.
 * A revision is never newer than the stored scene. What the writer undoes within the text the program keeps itself.
 */
export class SceneRevisionKeeper {
  private isDue = false;
  private size = 0;
  private edits = 0;
  private keptEdits = 0;
  private isWriting = false;
  /** What was applied becomes a version under its own group, before anybody else keeps the same words. */
  private lastApplied: Promise<void> | undefined;
  private appliedText: SceneContent | undefined;
  private changedAt = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private idle: number | undefined;
  private sentText: SceneContent | undefined;
  private readonly followers = new Set<() => void>();

  constructor(private readonly text: SceneText) {}

  /** Has to hear of a change before `latest` does: when much text goes at once, it is kept as it was. */
  changed(size = this.size) {
    if (this.isWriting && this.size - size > muchText) this.keepAsItWas();
    this.size = size;
    this.edits += 1;
    this.changedAt = performance.now();
    this.isDue = this.isWriting;
    this.timer ??= setTimeout(this.lookForPause, afterLastChange);
  }

  /** The writer has undone or redone something in the text. */
  stepped(size = this.size) {
    this.size = size;
    this.edits += 1;
    this.keptEdits = this.edits;
    this.isDue = false;
  }

  /** One timer for a stretch of typing, not one for every key. */
  private readonly lookForPause = () => {
    const left = this.changedAt + afterLastChange - performance.now();
    this.timer = left > 0 ? setTimeout(this.lookForPause, left) : undefined;
    if (!this.timer) this.keep('auto');
  };

  entered(size = this.size) {
    this.size = size;
    this.isWriting = true;
    this.cancelIdle();
  }

  left() {
    this.stopTimer();
    this.cancelIdle();
    this.idle = requestIdleCallback(() => this.keep('auto'), { timeout: afterLeaving });
  }

  /** More has changed at once than the editor's own history could take back. What was typed until then is another step. */
  applied(source: SceneRevisionSource, change: AppliedChange): Promise<void> {
    this.isWriting = true;
    this.isDue = true;
    this.stopTimer();
    this.lastApplied = this.keepApplied(source, change);
    return this.lastApplied;
  }

  /** Before another text may take the place of this one. */
  async keepLatest() {
    await this.lastApplied;
    this.isDue ||= this.isWriting && this.edits !== this.keptEdits;
    return this.keep('auto');
  }

  /** The program has just been asked to store this text. */
  sent(text: SceneContent) {
    this.sentText = text;
    for (const follow of this.followers) follow();
  }

  /** Stores a revision when one is due. It stays due when that fails, or when the writer went on meanwhile. */
  async keep(source: SceneRevisionSource) {
    if (!this.isDue) return;
    const { edits, lastApplied } = this;
    // What comes while it is being saved may belong to another step.
    const content = this.text.latest();
    let revision: Promise<void> | undefined;
    // Right behind the text, however late that is answered: in the history it comes before what the writer does next.
    const follow = () => {
      if (this.sentText !== content || lastApplied !== this.lastApplied) return;
      // Its own version is in the line already, and has to come first.
      if (content === this.appliedText) return;
      revision ??= this.create(content, source);
      // Whether the text could be saved is told first.
      revision.catch(() => {});
    };
    this.followers.add(follow);
    try {
      follow();
      await this.text.save();
      // What was applied meanwhile has kept the text before it.
      if (!revision && lastApplied !== this.lastApplied) return;
      await (revision ?? this.store(content, source));
      this.keptEdits = edits;
      if (edits === this.edits) this.isDue = false;
    } catch (error) {
      this.report(error);
    } finally {
      this.followers.delete(follow);
    }
  }

  /** The page goes away, and with it the editor's own history. */
  dispose() {
    this.stopTimer();
    this.cancelIdle();
    void this.keepLatest();
  }

  private stopTimer() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  /** All of it goes out at once: the writer's next undo comes after it, however slow the answers are. */
  private async keepApplied(source: SceneRevisionSource, change: AppliedChange) {
    const { edits } = this;
    const { undoGroupId, textBefore, continues } = change;
    const continued = continues ? { undoGroupId: continues, textBefore } : null;
    this.appliedText = this.text.latest();
    try {
      await Promise.all([
        continued ?? this.store(textBefore, 'auto'),
        this.text.saveAsItWas(),
        this.store(this.appliedText, source, { __undoGroupId: undoGroupId, __continues: continued }),
      ]);
      this.keptEdits = Math.max(this.keptEdits, edits);
      if (edits === this.edits) this.isDue = false;
    } catch (error) {
      this.report(error);
    }
  }

  private async keepAsItWas() {
    const { lastApplied } = this;
    const content = this.text.latest();
    try {
      const isSaved = this.text.saveAsItWas();
      await null;
      // Much of a text goes too when a shorter one is applied, which keeps the text before it.
      const isApplied = lastApplied !== this.lastApplied;
      await isSaved;
      if (!isApplied) await this.store(content, 'auto');
    } catch (error) {
      this.report(error);
    }
  }

  private store(content: SceneContent, source: SceneRevisionSource, step?: RevisionStep): Promise<void> {
    return this.text.inTurn(() => this.create(content, source, step));
  }

  private async create(content: SceneContent, source: SceneRevisionSource, step?: RevisionStep) {
    const { sceneId, onKept } = this.text;
    await bridge.sceneRevisions.create({ sceneId, content, source, __undoGroupId: null, ...step });
    onKept();
  }

  private report(error: unknown) {
    console.error(`Failed to create revision for scene ${this.text.sceneId}:`, error);
  }

  private cancelIdle() {
    if (this.idle !== undefined) cancelIdleCallback(this.idle);
    this.idle = undefined;
  }
}
