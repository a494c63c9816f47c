import { requireEditorDocument } from '#shared/documents/editor-schema';
import type { EditorDocument } from '#shared/documents/index';
import type { MutationOptions } from '#shared/records/common';
import type { Scene } from '#shared/records/structure';
import type { TextEdit } from '#shared/records/text-edit';
import { dateOfChange } from '../records/dates';
import { mergeIntoText, refuseAhead } from '../records/merge-documents';
import { same } from '../records/patches';
import { holdsPendingText } from '../storage/scene-text';
import type { SceneRevisionsModel } from './scene-revisions';
import type { SceneEditorSync } from './undo/scene-editor-sync';

/*
 * No text of a scene is lost when another one takes its place:
 *
 * - Before a model, a tool or an import replaces it, a revision stores it.
 * - A text from an editor continues the stored one, which needs no revision each time. If others have changed that since the
 *   editor has read it, a revision stores it first, and their changes are merged into the new text.
 */

type Text = EditorDocument | null;

interface NewText extends Pick<TextEdit, 'applied'> {
  content: Text;
  /** Whether the text replaces words that the writer has never seen. */
  hasDisplacedText: boolean;
  /** Whether changes of another author were merged into the text. */
  hasJoinedText: boolean;
}

type StoredScene = Pick<Scene, 'id' | 'updatedAt'>;

const asTyped = (content: Text): NewText => ({ content, hasDisplacedText: false, hasJoinedText: false });

/** The time without saves after which typing begins a new revision. */
const PAUSE_MS = 30_000;

/** Decides what a scene stores when it gets a new text, and what its history gets. */
export class SceneTextKeeper {
  /** The date of each scene's latest text, for the scenes written since the program started. */
  private readonly textDates = new Map<string, string>();
  /** The scenes in which the writer has continued the stored text since it was replaced or the program started. */
  private readonly continued = new Set<string>();

  constructor(
    private readonly revisions: SceneRevisionsModel,
    private readonly editorSync: SceneEditorSync,
  ) {}

  /** Keeps the stored text if necessary, and merges it with the new one. Returns the text to store. */
  prepareText(scene: StoredScene, content: Text, edit: TextEdit, options: MutationOptions): NewText {
    if (edit.knownDate) return this.continueText(scene, content, edit, options);
    return this.replaceText(scene.id, content, options);
  }

  /** Keeps the stored text before a model, a tool or an import replaces it. */
  private replaceText(sceneId: string, content: Text, options: MutationOptions): NewText {
    // Only a text from an editor is certain to be one that an editor can open.
    if (content && !options.skipUndo) requireEditorDocument(content, 'scene');
    // Pending text of a model usually stays in the new text, and pending. If another author removes it, a revision
    // keeps it.
    if (holdsPendingText(content)) this.revisions.storePresent(sceneId, options);
    else this.revisions.storeWithPending(sceneId, options);
    this.continued.delete(sceneId);
    return asTyped(content);
  }

  /** Prepares a text from an editor. Others may have changed the stored one since the editor has read it. */
  private continueText(scene: StoredScene, content: Text, edit: TextEdit, options: MutationOptions): NewText {
    const { known, isAhead, step } = edit;
    const textDate = this.dateOfText(scene);
    const isOutdated = textDate !== undefined && edit.knownDate! < textDate;
    const stored = isOutdated ? this.revisions.getCurrentText(scene.id) : null;
    const replacesNewer = isOutdated && !same(content, stored);
    const isUnseen = replacesNewer && !same(known, stored);
    if (isUnseen && isAhead) refuseAhead();
    // An editor still waiting for the answer to its last save does not know its date. That text is the writer's own.
    const replacesOthers = replacesNewer && !isAhead;
    // `SceneEditorSync` keeps the text when an editor reports its first undo, and the history is then ahead of it. But that
    // report may not have come.
    const isKept = this.editorSync.isMoving(scene.id);
    if (textDate && Date.now() - Date.parse(textDate) > PAUSE_MS) this.revisions.storeTyped();
    // The undo of the first typed words leads back to the text before them. It may be in no revision yet, also because the
    // last run of the program may have crashed.
    const isFirst = !this.continued.has(scene.id);
    this.continued.add(scene.id);
    if (replacesOthers || (!isKept && (isFirst || step))) this.revisions.storePresent(scene.id, options);
    if (isFirst) this.revisions.noteStart(scene);
    return isUnseen ? this.joinWithStored(content, edit, stored) : asTyped(content);
  }

  /** The date of the stored text, if it was written since the program started. */
  private dateOfText({ id, updatedAt }: StoredScene): string | undefined {
    const date = this.textDates.get(id);
    // A save that has failed was dated too. The stored text is then no newer than its scene.
    return date && date > updatedAt ? updatedAt : date;
  }

  /** Merges the changes that others have made since the writer's known text. */
  private joinWithStored(content: Text, edit: TextEdit, stored: Text): NewText {
    const { applied } = edit;
    const known = edit.known as Text | undefined;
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
  addToHistory(sceneId: string, content: Text, edit: TextEdit, options: MutationOptions): void {
    const { knownDate, step, applied } = edit;
    const direction = this.editorSync.stop(sceneId);
    // Null: the undo or redo has stopped at a text that has a revision, though perhaps with other paragraph ids.
    if (step && direction === null) this.revisions.replaceCurrent(sceneId, content);
    else if (step) this.revisions.storeEditorStep(sceneId, content, direction ?? step);
    else if (applied && applied.continues === applied.undoGroupId)
      this.revisions.extendCurrent(sceneId, content);
    else if (applied) {
      const { source, undoGroupId: __undoGroupId } = applied;
      this.revisions.create({ sceneId, content, source, __undoGroupId }, { applied });
    } else if (options.source === 'chat_tool')
      this.revisions.create({ sceneId, content, source: 'ai' }, options);
    else if (knownDate) this.revisions.noteTyping(sceneId);
  }
}
