import { requireEditorDocument } from '#shared/documents/editor-schema';
import type { EditorDocument } from '#shared/documents/index';
import type { MutationOptions } from '#shared/records/common';
import type { AppliedChange } from '#shared/records/revisions';
import { dateOfChange } from '../records/dates';
import { bringIntoText } from '../records/joined-documents';
import { withPendingTextAccepted, withPendingTextOf } from '../storage/scene-text';
import type { SceneRevisionsModel } from './scene-revisions';
import type { EditorSteps } from './undo/editor-steps';

export interface TextChange {
  content: EditorDocument | null;
  /** When the text was written that its author has gone on from. Only who types knows one. */
  basedOn?: string | null;
  /** That text, if they tell it. */
  known?: EditorDocument | null;
  /** The writer has come to the text through the history of their editor. */
  stepped?: 'undo' | 'redo' | null;
  applied?: AppliedChange | null;
}

interface NewText {
  content: EditorDocument | null;
  /** It takes the place of words that the writer never saw. */
  hasDisplacedText: boolean;
  /** It is not only what they have sent. */
  hasJoinedText: boolean;
  applied?: AppliedChange;
}

/** What is typed without such a pause is one version. */
const pause = 30_000;

/**
 * Answers for what stands in the scenes. A writer may go on from the text that they know. Whoever else puts a text into
 * a scene, a model, a tool or another window, takes the place of one that becomes a version first.
 */
export class SceneTextKeeper {
  /** The dates of the texts that were written since the program has started, by scene. */
  private readonly written = new Map<string, string>();

  constructor(
    private readonly revisions: SceneRevisionsModel,
    private readonly editorSteps: EditorSteps,
  ) {}

  /** Keeps what another author has put there. Answers what comes there instead. */
  makeWay(scene: { id: string; updatedAt: string }, change: TextChange, options: MutationOptions): NewText {
    const { content, basedOn, stepped, applied } = change;
    const ownText = { content, hasDisplacedText: false, hasJoinedText: false };
    // What stands there when a step begins is in a version by then.
    if (options.source === 'undo' || options.source === 'redo')
      // What waits for the writer's decision is no part of any step.
      return { ...ownText, content: withPendingTextOf(this.revisions.getPresent(scene.id), content) };
    if (content && !basedOn && !options.skipUndo) requireEditorDocument(content, 'scene');
    const written = this.written.get(scene.id);
    const isUnseen = Boolean(basedOn && written && basedOn < written && written <= scene.updatedAt);
    // On its way an editor comes from a text that is kept. Where it is not, the way begins here.
    const setsOut =
      stepped && !(this.editorSteps.isUnderWay(scene.id) && this.revisions.hasPresent(scene.id));
    if (setsOut) this.editorSteps.stop(scene.id);
    // What was written before a power cut may be in no version either.
    if (!basedOn) {
      this.revisions.keepWhole(scene.id, options);
      return { ...ownText, content: withPendingTextAccepted(JSON.stringify(content)) ?? content };
    }
    if (written && Date.now() - Date.parse(written) > pause) this.revisions.keepTyped();
    if (isUnseen || setsOut || !written) this.revisions.keepPresent(scene.id, options);
    if (!written) this.revisions.keepStart(scene);
    if (!isUnseen) return ownText;
    const { text, isWhole } = this.withNews(scene.id, content, change);
    const joined = { content: text ?? content, hasDisplacedText: !isWhole, hasJoinedText: text !== null };
    if (!applied) return joined;
    const textBefore = applied.textBefore as EditorDocument;
    const before = this.withNews(scene.id, textBefore, change).text ?? textBefore;
    return { ...joined, applied: { ...applied, textBefore: before } };
  }

  /** What others have changed in the text that the writer knows comes beside their words. */
  private withNews(sceneId: string, text: EditorDocument | null, { known }: TextChange) {
    if (known === undefined) return { text: null, isWhole: false };
    return bringIntoText('scene', text, [known, this.revisions.getPresent(sceneId)]);
  }

  /** A date for the text that is about to be written. */
  dateText(scene: { id: string; updatedAt: string }): string {
    const date = dateOfChange(scene);
    this.written.set(scene.id, date);
    return date;
  }

  /** Puts the text that was written into the scene's history, where it does not come there with the writer's pauses. */
  keepInHistory(sceneId: string, change: TextChange, options: MutationOptions): void {
    const { content, basedOn, stepped, applied } = change;
    const way = this.editorSteps.stop(sceneId);
    if (stepped && way === null) this.revisions.keepArrival(sceneId, content);
    else if (stepped) this.revisions.keepStep(sceneId, content, way ?? stepped);
    else if (applied) this.keepApplied(sceneId, content, applied);
    else if (options.source === 'chat_tool')
      this.revisions.create({ sceneId, content, source: 'ai' }, options);
    else if (basedOn) this.revisions.expectVersion(sceneId);
  }

  private keepApplied(sceneId: string, content: TextChange['content'], applied: AppliedChange): void {
    const { source, undoGroupId: __undoGroupId, textBefore, continues } = applied;
    const __continues = continues ? { undoGroupId: continues, textBefore } : null;
    if (!continues) this.revisions.create({ sceneId, content: textBefore });
    this.revisions.create({ sceneId, content, source, __undoGroupId, __continues });
  }
}
