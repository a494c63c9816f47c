import { requireEditorDocument } from '#shared/documents/editor-schema';
import type { EditorDocument } from '#shared/documents/index';
import type { MutationOptions, TextSave } from '#shared/records/common';
import type { AppliedChange } from '#shared/records/revisions';
import type { Scene } from '#shared/records/structure';
import { dateOfChange } from '../records/dates';
import { mergeIntoText, refuseAhead } from '../records/merge-documents';
import { same } from '../records/patches';
import { holdsPendingText } from '../storage/scene-text';
import type { SceneRevisionsModel } from './scene-revisions';
import type { SceneEditorSync } from './undo/scene-editor-sync';

export interface TextChange {
  content: EditorDocument | null;
  /** The date of the text from which the writer has continued. Only editors send one. */
  basedOn?: string | null;
  /** Whether the editor does not know yet if its last save has succeeded. */
  isAhead?: boolean;
  /** The text from which the writer has continued, if the editor sends it. */
  known?: EditorDocument | null;
  /** Set when the text is the result of an undo or redo in the editor. */
  stepped?: TextSave['__stepped'];
  applied?: AppliedChange | null;
  /** The text for the next revision, if it differs from the saved one. */
  forRevision?: EditorDocument;
}

interface NewText {
  content: EditorDocument | null;
  /** Whether the text replaces words that the writer has never seen. */
  hasDisplacedText: boolean;
  /** Whether changes of another author were merged into the text. */
  hasJoinedText: boolean;
  applied?: AppliedChange;
}

type StoredScene = Pick<Scene, 'id' | 'updatedAt'>;

const asTyped = (content: TextChange['content']): NewText => ({
  content,
  hasDisplacedText: false,
  hasJoinedText: false,
});

/** The time without saves after which typing begins a new revision. */
const PAUSE_MS = 30_000;

/**
 * Decides how a new text of a scene is stored. Before a model, a tool or another window replaces a text, a revision
 * keeps it. Typing only continues a text and needs no revision each time.
 */
export class SceneTextKeeper {
  /** The date of each scene's latest text, for the scenes written since the program started. */
  private readonly textDates = new Map<string, string>();

  constructor(
    private readonly revisions: SceneRevisionsModel,
    private readonly editorSync: SceneEditorSync,
  ) {}

  /** Keeps the stored text if necessary, and merges it with the new one. Returns the text to store. */
  prepareText(scene: StoredScene, change: TextChange, options: MutationOptions): NewText {
    if (change.basedOn) return this.continueText(scene, change, options);
    return this.replaceText(scene.id, change.content, options);
  }

  /** Keeps the stored text before a model, a tool or an import replaces it. */
  private replaceText(sceneId: string, content: TextChange['content'], options: MutationOptions): NewText {
    // Only a text from an editor is certain to be one that an editor can open.
    if (content && !options.skipUndo) requireEditorDocument(content, 'scene');
    // Pending text of a model usually stays in the new text, and pending. If another author removes it, a revision
    // keeps it.
    if (holdsPendingText(content)) this.revisions.keepCurrent(sceneId, options);
    else this.revisions.keepWithPending(sceneId, options);
    return asTyped(content);
  }

  /** Prepares a text from an editor. Others may have changed the stored one since the editor has read it. */
  private continueText(scene: StoredScene, change: TextChange, options: MutationOptions): NewText {
    const { content, known, isAhead, stepped } = change;
    const textDate = this.dateOfText(scene);
    const isOutdated = textDate !== undefined && change.basedOn! < textDate;
    const stored = isOutdated ? this.revisions.getCurrentText(scene.id) : null;
    const replacesNewer = isOutdated && !same(content, stored);
    const isUnseen = replacesNewer && !same(known, stored);
    if (isUnseen && isAhead) refuseAhead();
    // An editor still waiting for the answer to its last save does not know its date. That text is the writer's own.
    const replacesOthers = replacesNewer && !isAhead;
    // `SceneEditorSync` keeps the text when an editor reports its first undo, but that report may not have come.
    const isUnknownStep = stepped && !this.editorSync.isMoving(scene.id);
    if (textDate && Date.now() - Date.parse(textDate) > PAUSE_MS) this.revisions.keepTyped();
    // A text from before the program started may be in no revision, because the last run may have crashed.
    if (replacesOthers || isUnknownStep || !textDate) this.revisions.keepCurrent(scene.id, options);
    if (!textDate) this.revisions.keepEmptyStart(scene);
    return isUnseen ? this.joinWithStored(change, stored) : asTyped(content);
  }

  /** The date of the stored text, if it was written since the program started. */
  private dateOfText({ id, updatedAt }: StoredScene): string | undefined {
    const date = this.textDates.get(id);
    // A save that has failed was dated too. The stored text is then no newer than its scene.
    return date && date > updatedAt ? updatedAt : date;
  }

  /** Merges the changes that others have made since the writer's known text. */
  private joinWithStored({ content, known, applied }: TextChange, stored: TextChange['content']): NewText {
    if (known === undefined) return { ...asTyped(content), hasDisplacedText: true };
    const { text, isWhole } = mergeIntoText('scene', content, [known, stored]);
    const joined = { content: text ?? content, hasDisplacedText: !isWhole, hasJoinedText: text !== null };
    if (!applied) return joined;
    const before = applied.textBefore as EditorDocument;
    const textBefore = mergeIntoText('scene', before, [known, stored]).text ?? before;
    return { ...joined, applied: { ...applied, textBefore } };
  }

  /** The JSON of the revision to which an undo or redo returns. The editor's own undo ends there. */
  readRevision(sceneId: string, revisionId: string): string | null | undefined {
    this.editorSync.stop(sceneId);
    return this.revisions.readForScene(sceneId, revisionId);
  }

  /** Returns the date for a new text, and remembers it. */
  dateText(scene: StoredScene): string {
    const date = dateOfChange(scene);
    this.textDates.set(scene.id, date);
    return date;
  }

  /**
   * Adds a stored text to the scene's history. A typed text is only noted, and gets its revision when the writer
   * pauses.
   */
  addToHistory(sceneId: string, change: TextChange, options: MutationOptions): void {
    const { content, basedOn, stepped, applied } = change;
    const direction = this.editorSync.stop(sceneId);
    // Null: the undo or redo has stopped at a text that has a revision, though perhaps with other paragraph ids.
    if (stepped && direction === null) this.revisions.replaceCurrent(sceneId, content);
    else if (stepped) this.revisions.keepEditorStep(sceneId, content, direction ?? stepped);
    else if (applied) this.keepApplied(sceneId, content, applied);
    else if (options.source === 'chat_tool')
      this.revisions.create({ sceneId, content, source: 'ai' }, options);
    else if (basedOn) this.revisions.noteTyping(sceneId, change.forRevision);
  }

  /** Adds a change that a page has applied. If it continues an earlier one, both become one undo step. */
  private keepApplied(sceneId: string, content: TextChange['content'], applied: AppliedChange): void {
    const { source, undoGroupId: __undoGroupId, textBefore, continues } = applied;
    const __continues = { undoGroupId: continues, textBefore };
    this.revisions.create({ sceneId, content, source, __undoGroupId, __continues });
  }
}
