import type { Editor, EditorEvents } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { countWhitespaceWords, type DocumentNode } from '#shared/documents/index';
import { toError } from '#shared/errors';
import type { ReasoningChunk } from '#shared/records/generation';
import { documentJson, forgetHistory } from '../editor/editor-value';
import { putAside } from '../editor/former-texts';
import { wordsOf } from '../editor/pending-text';
import {
  acceptedDocument,
  acceptText,
  awaitedPlace,
  awaitText,
  beforeStepOfParts,
  closeText,
  endText,
  findPassage,
  isAccepted,
  isAnyVersionAccepted,
  isAnyWaiting,
  isByModel,
  pendingWords,
  placeIsKept,
  putAsideWithout,
  removeText,
  showText,
  takeBackText,
} from '../editor/pending-text-plugin';
import type { DocumentRange } from '../editor/transactions';
import { texts } from '../i18n';
import { messageOf } from '../kit/errors';
import { focusText } from '../kit/keys/text-caret';
import { tellScreenReader } from '../kit/notices/screen-reader';
import { PacedDrawing } from '../kit/paced-drawing';
import type { WaitingText } from '../kit/undo/text-steps';
import { announce } from '../kit/window-events';
import { withoutOpenPhrase } from './emphasis';
import { addRun, removeRun, runAt, runsChanged } from './runs';

export interface TextRunState {
  /** In the phase `over` the text is complete or stopped, and its frame waits for the writer's decision. */
  phase: 'waiting' | 'writing' | 'over' | 'failed';
  words: number;
  reasoning: string;
  error: Error | null;
  /** True after the writer has deleted the text. An undo restores it. */
  isHidden: boolean;
}

/** The callbacks for the answer of a model. */
interface TextRunCallbacks {
  onData: (piece: { text: string }) => void;
  onReasoning: (piece: ReasoningChunk) => void;
  onComplete: () => void;
  onError: (error: unknown) => void;
  /** Called when the job was stopped, which is also possible in the list of jobs. */
  onCancel: () => void;
}

/** A text that the writer has kept. */
export interface KeptText {
  prose: string;
  /** The undo steps of the story that have put it into its scene, in their order. None if its beat was deleted. */
  undoGroupIds: string[];
}

interface TextRunOptions {
  /** The key of the place. Only one run can have it at a time. */
  key: string;
  editor: Editor;
  /** Finds the place for the text in the present document; null if it no longer exists. */
  findPlace: (doc: Node) => DocumentRange | null;
  /** The label shown until the first words arrive. Without one, the passage is marked as waiting to be rewritten. */
  label?: string;
  /** Converts the whole text written so far to blocks. */
  read: (text: string) => DocumentNode[];
  /** Sends the request. Returns a function that stops the model. */
  ask: (callId: string, callbacks: TextRunCallbacks) => () => void;
  /** Called when the writer has kept the text and its frame is closed. */
  onKept?: (text: KeptText) => void;
  onFailed?: (error: Error) => void;
  /** Keeps partial text for the writer's decision when the model fails, and accepts it when its place is deleted. */
  keepsPartialText?: boolean;
  /** The scene that contains the text. */
  sceneId?: string;
  /** True for one of several parts of a rewriting, which are one undo step until the writer changes them. */
  isPart?: boolean;
  /** True if the text replaces another. It then stays visible after the model has failed. */
  isRewriting?: boolean;
}

/**
 * Makes a change an undo step that the story keeps, since the editor's own history has none for it. With a group, it is undone
 * together with that.
 */
function keepAsStep<Result>(editor: Editor, change: () => Result, undoGroupId?: string): Result {
  putAside(editor);
  editor.emit('keepStep', { editor });
  const result = change();
  editor.emit('keepStep', { editor, undoGroupId });
  forgetHistory(editor);
  return result;
}

/** The time between saves while a text is being written. A power cut loses only what came since the last one. */
const SAVE_INTERVAL_MS = 1000;
/**
 * The same for what the model adds to a text that the writer has changed. Each of these saves is an undo step, so they are
 * rare.
 */
const REST_INTERVAL_MS = 60_000;

/** The limit for text drawn at once. The rest follows later, so that the writer can type or stop it in between. */
const MAX_CHARACTERS_AT_ONCE = 5000;

/**
 * One text of a model, from the request until the writer accepts or discards it. Only the run starts and stops the
 * model. It ends when its place in the text is deleted.
 *
 * Each retry adds a version at the same place, which is a run too. The version before it stays in the text until the first
 * words of the new one arrive, and returns if that one ends without words, or if the writer leaves before it is whole. Only a
 * version that is whole, or that the writer has stopped or accepted, replaces the earlier ones for good.
 *
 * The methods that end something:
 *
 *     endGeneration   the model; its words stay and wait
 *     stopAndSave     the same, and the earlier versions if this one is whole; in an accepted text, its last words are accepted too
 *     remove          this version, whose words go; the one before it is there again
 *     discard         all versions, whose words go; the passage that they had replaced is there again
 *     keep            all versions; the words of this one are the writer's
 */
export class TextRun implements WaitingText {
  readonly callId: string = crypto.randomUUID();
  state: TextRunState = { phase: 'waiting', words: 0, reasoning: '', error: null, isHidden: false };
  private text = '';
  /** The number of characters drawn so far. */
  private drawnLength = 0;
  private isComplete = false;
  private savedAt = performance.now();
  private acceptedAt = 0;
  private onDrawn: (() => void) | undefined;
  private reasoning = '';
  private editor: Editor | null = null;
  /** Whether the text, or the place that waits for it, is in the editor. */
  private isPlaced = false;
  /** Whether the writer has typed or clicked somewhere in the editor since the model began. */
  private isWriterElsewhere = false;
  private readonly drawing = new PacedDrawing(() => this.show());
  private stopModel: (() => void) | undefined;
  /** The undo steps of the story that have words of this text, in their order. */
  private undoGroupIds: string[] = [];
  /** The version before this one, as long as it can return. */
  private earlier: TextRun | undefined;
  /** Set while the writer has undone the text. */
  private undone: ReturnType<typeof takeBackText> | undefined;

  constructor(private readonly options: TextRunOptions) {
    const { key, editor } = options;
    // A request without an answer leaves its place to this one. A text that still grows is rejected, and not long enough.
    const place = runAt(key)?.stop({ isLongEnough: false }) ?? options.findPlace(editor.state.doc);
    this.earlier = runAt(key);
    addRun(key, this);
    if (place) {
      this.editor = editor;
      editor.on('transaction', this.follow);
      editor.on('leave', this.leave);
      editor.on('changeText', this.acceptChanged);
      editor.on('beforeUndo', this.beforeUndo);
      // A page that closes or loads again does not take its editors away first.
      window.addEventListener('beforeunload', this.acceptRest);
      if (!this.earlier) this.awaitAt(place);
      editor.emit('awaitDecision', { editor, text: this });
    }
    this.stopModel = options.ask(this.callId, {
      onData: ({ text }) => {
        this.text += text;
        this.drawing.soon();
      },
      onReasoning: ({ text, wasAnswer }) => {
        if (wasAnswer) this.withdraw();
        this.reasoning += text;
        this.drawing.soon();
      },
      onComplete: () => this.whenDrawn(() => this.complete()),
      onError: (error) => this.whenDrawn(() => this.fail(toError(error))),
      // `stop` cancels the job, which calls this once more.
      onCancel: () => this.isRunning && this.stop(),
    });
  }

  get isRunning() {
    return this.stopModel !== undefined;
  }

  private get drawnText(): string {
    const text = this.text.slice(0, this.drawnLength);
    return this.isComplete ? text : withoutOpenPhrase(text);
  }

  /** The passage that is rewritten, in the document without any version. */
  get passage(): ReturnType<typeof findPassage> {
    const { earlier, isPlaced, callId, options } = this;
    return earlier && !isPlaced ? earlier.passage : findPassage(options.editor.state, callId);
  }

  /**
   * Stops the model. The text written so far waits for the writer's decision. It is whole, because they have stopped it when
   * it was long enough. If there is none, the run ends, and its place is returned.
   */
  stop({ isLongEnough = true } = {}): DocumentRange | undefined {
    this.stopAndSave(isLongEnough);
    if (!this.text.trim() || this.state.isHidden || this.state.phase === 'failed') return this.remove();
    this.set({ phase: 'over' });
  }

  /** The place of the text in its editor. After an undo, it is where the text comes back. */
  get place(): DocumentRange {
    const { callId, undone, earlier, options } = this;
    const { state } = options.editor;
    const place = undone ? undone.passage : (awaitedPlace(state, callId) ?? wordsOf(state.doc, callId));
    return place ?? earlier?.place ?? { from: 0, to: 0 };
  }

  /**
   * Takes the text back as a whole. A request without words is only stopped, and so is another version that is not whole yet:
   * the one before it is there again.
   */
  undo() {
    this.stopAndSave(!this.earlier);
    const { editor, callId, earlier } = this;
    if (!editor || earlier || !wordsOf(editor.state.doc, callId)) return void this.remove();
    this.undone = takeBackText(editor, callId);
    this.set({ phase: 'over', isHidden: true });
  }

  /** Brings the text back, to wait again. Returns false if others have changed its place since. */
  redo(): boolean {
    const isBack = this.undone?.bringBack() ?? false;
    this.undone = undefined;
    if (isBack) this.set({ isHidden: false });
    return isBack;
  }

  /** Asks the model for another version. */
  retry() {
    new TextRun(this.options);
  }

  /**
   * Accepts the text and moves the caret to its end, where the next letter and undo belong. A writer who has gone on
   * elsewhere in the editor keeps their caret. Returns the range of the text.
   */
  accept(): DocumentRange | undefined {
    this.endGeneration();
    const { editor, callId } = this;
    const words = editor ? wordsOf(editor.state.doc, callId) : undefined;
    if (words && !this.isWriterElsewhere) focusText(editor!, words.to);
    this.keep();
    return words;
  }

  /** Discards all versions. Returns the range of the passage that they had replaced. */
  discard(): DocumentRange | undefined {
    this.endGeneration();
    const { earlier } = this;
    const passage = this.remove();
    return earlier ? earlier.discard() : passage;
  }

  /** Removes this version. The one before it is there again. */
  private remove(): DocumentRange | undefined {
    const passage = this.removeFromEditor();
    this.endRun();
    return passage;
  }

  private keep({ isStep = true } = {}) {
    this.endGeneration();
    const { editor, callId } = this;
    const prose = editor ? pendingWords(editor.state, callId).trim() : '';
    if (!editor || !prose) return void this.discard();
    const { isPart, onKept } = this.options;
    if (isStep && isAnyWaiting(editor.state, callId))
      this.asStep((undoGroupId) => closeText(editor, callId, isPart ? undoGroupId : undefined));
    else closeText(editor, callId);
    onKept?.({ prose, undoGroupIds: this.undoGroupIds });
    this.endEarlier();
    this.endRun();
  }

  /** Whether the writer has made the text theirs, for example by a change in it. */
  private get isAccepted() {
    return this.editor !== null && isAccepted(this.editor.state, this.callId);
  }

  private readonly acceptChanged = ({ callId }: EditorEvents['changeText']) => {
    if (callId === this.callId) this.acceptWaiting();
  };

  /**
   * Makes all words so far the writer's. The frame stays open, so that they can still discard them. With `lastStep`, the words
   * are added to that undo step.
   */
  private acceptWaiting(lastStep?: string) {
    if (!isAnyWaiting(this.editor!.state, this.callId)) return;
    this.acceptedAt = performance.now();
    this.endWaiting();
    this.asStep(() => acceptText(this.editor!, this.callId), lastStep);
    this.endEarlier();
  }

  /**
   * Ends the text before the writer undoes its last step, so that a redo brings back all that they have read. A version in
   * place of one that they have changed is undone before that one.
   */
  private readonly beforeUndo = ({ entry: { groupId }, addStep }: EditorEvents['beforeUndo']) => {
    const isLastStep = this.options.sceneId ? groupId === this.undoGroupIds.at(-1) : this.isAccepted;
    if (this.earlier && isAnyVersionAccepted(this.editor!.state, this.callId)) {
      this.stop();
      this.acceptWaiting();
      addStep();
    } else if (groupId && isLastStep && this.isRunning) {
      this.endGeneration();
      this.acceptWaiting(groupId);
      this.set({ phase: 'over' });
    }
  };

  private endWaiting() {
    this.editor?.emit('decide', { editor: this.editor, text: this });
  }

  /** Makes a change that adds words of the model an undo step, or a part of the last one. */
  private asStep(change: (undoGroupId?: string) => void, lastStep?: string) {
    const editor = this.editor!;
    putAsideWithout(editor, this.callId);
    const { sceneId, isPart } = this.options;
    if (!sceneId) return keepAsStep(editor, change, lastStep);
    const undoGroupId = lastStep ?? crypto.randomUUID();
    const before = isPart ? beforeStepOfParts(editor.state) : { doc: acceptedDocument(editor.state) };
    const textBefore = documentJson(before.doc);
    change(undoGroupId);
    const continues = lastStep ?? before.undoGroupId;
    announce('tamberlyn:sceneAiApplied', { sceneId, undoGroupId, textBefore, continues });
    this.undoGroupIds.push(undoGroupId);
  }

  private awaitAt(place: DocumentRange, earlierId?: string) {
    awaitText(this.options.editor, { callId: this.callId, place, label: this.options.label, earlierId });
    this.isPlaced = true;
  }

  /** Takes back all text so far, which was reasoning. What the writer has typed in it stays. */
  private withdraw() {
    this.text = '';
    this.drawnLength = 0;
    this.undoGroupIds = [];
    const place = this.removeFromEditor(true);
    if (place && !this.earlier) this.awaitAt(place);
    this.set({ words: 0 });
  }

  /**
   * Takes the place of the version before this one. If the writer has deleted that, the text comes below its beat, and a
   * rewriting nowhere.
   */
  private takePlace() {
    const { earlier } = this;
    const { editor, findPlace, isRewriting } = this.options;
    const { doc } = editor.state;
    const words = earlier && wordsOf(doc, earlier.callId);
    if (words) {
      const take = () => this.awaitAt(words, earlier.callId);
      // The editor loses its own steps in the version before, so the story keeps them.
      if (earlier.isAccepted) keepAsStep(editor, take);
      else take();
      earlier.isPlaced = false;
    } else if (!isRewriting) {
      this.earlier = undefined;
      earlier?.discard();
      this.awaitAt(findPlace(doc)!);
    }
  }

  private complete() {
    this.isComplete = true;
    this.stopAndSave();
    // An answer without words replaces nothing.
    if (this.earlier) this.remove();
    else this.set({ phase: 'over' });
  }

  private fail(error: Error) {
    this.stopAndSave();
    // Text that the writer has already read is not removed without their decision.
    const isKept = this.isAccepted || (this.options.keepsPartialText && this.text.trim() !== '');
    if (!isKept && !this.options.isRewriting) this.removeFromEditor();
    this.set({ phase: isKept ? 'over' : 'failed', error });
    const { earlier } = this;
    if (!isKept && earlier?.editor && !earlier.state.isHidden) {
      earlier.set({ error });
      this.remove();
    }
    this.options.onFailed?.(error);
  }

  private whenDrawn(end: () => void) {
    if (this.text.length - this.drawnLength <= MAX_CHARACTERS_AT_ONCE) end();
    else this.onDrawn = end;
  }

  private show() {
    this.drawOn();
    if (this.drawnLength < this.text.length) this.drawing.soon();
    else this.onDrawn?.();
  }

  private drawOn() {
    this.drawnLength = Math.min(this.drawnLength + MAX_CHARACTERS_AT_ONCE, this.text.length);
    const { editor, callId, reasoning, drawnText: text } = this;
    if (text.trim() && editor && !this.state.isHidden) {
      const now = performance.now();
      const isSaveDue = now - this.savedAt >= SAVE_INTERVAL_MS;
      if (isSaveDue) this.savedAt = now;
      if (!this.isPlaced) this.takePlace();
      const isFirst = awaitedPlace(editor.state, callId) !== undefined;
      if (!showText(editor, callId, this.options.read(text), isSaveDue)) return this.hide();
      // A text in place of one that the writer has changed becomes a step of the story before they undo it.
      if (isFirst && isAnyVersionAccepted(editor.state, callId)) this.endWaiting();
      else if (isFirst) editor.emit('awaitDecision', { editor, text: this });
      if (now - this.acceptedAt >= REST_INTERVAL_MS) this.acceptRest();
      this.set({ words: this.countWords() });
    }
    if (!this.isRunning) return;
    this.set({ reasoning, phase: text.trim() ? 'writing' : 'waiting' });
  }

  private endGeneration() {
    const { stopModel } = this;
    this.stopModel = undefined;
    this.onDrawn = undefined;
    this.drawing.cancel();
    if (stopModel) this.drawOn();
    // Text that was never drawn is left out: the writer has stopped what they saw.
    this.text = this.drawnText;
    stopModel?.();
  }

  /** Stops the model and saves the text written so far. If the writer has changed it, all of it is theirs. */
  private stopAndSave(isLongEnough = this.isComplete) {
    if (!this.isRunning) return;
    this.endGeneration();
    const { editor, callId } = this;
    if (!editor) return;
    const isWhole = isLongEnough && wordsOf(editor.state.doc, callId) !== undefined;
    // A whole text in place of one that the writer has accepted is an undo step, which leads back and forth between the two.
    if (isWhole && isAnyVersionAccepted(editor.state, callId)) this.acceptWaiting();
    else this.acceptRest();
    endText(editor, callId, isWhole);
    if (isWhole) this.endEarlier();
  }

  /** Accepts what the model has added to accepted text, which is not saved before. */
  private readonly acceptRest = () => {
    if (this.isAccepted) this.acceptWaiting();
  };

  private countWords = () =>
    this.editor ? countWhitespaceWords(pendingWords(this.editor.state, this.callId)) : 0;

  private readonly follow = ({ editor, transaction }: EditorEvents['transaction']) => {
    if (isByModel(transaction) || this.undone) return;
    const { docChanged, selectionSet } = transaction;
    // The writer's undo history leaves out what others change.
    if (transaction.getMeta('addToHistory') !== false) this.isWriterElsewhere ||= docChanged || selectionSet;
    if (!docChanged) return;
    const isLost =
      this.isNewest && this.options.keepsPartialText && !this.options.findPlace(editor.state.doc);
    // Prose stays when the writer deletes its beat. Their next undo restores the beat.
    if (isLost) queueMicrotask(() => this.giveWay().keep({ isStep: false }));
    else if (!this.isPlaced) return;
    else if (placeIsKept(editor.state, this.callId)) this.set({ isHidden: false, words: this.countWords() });
    // Another version of the scene was loaded, which has no place for this text.
    else if (transaction.getMeta('addToHistory') === false) this.discard();
    else this.hide();
  };

  private hide() {
    this.stopAndSave();
    // An undo brings back the deleted version before this one.
    if (this.earlier) this.remove();
    else if (!this.text.trim() || this.state.phase === 'failed') this.discard();
    else this.set({ phase: 'over', isHidden: true });
  }

  private get isNewest() {
    return runAt(this.options.key) === this;
  }

  /** Removes this version if the one before it can still return. Returns the version that stays. */
  private giveWay(): TextRun {
    const { earlier } = this;
    if (!earlier) return this;
    this.endGeneration();
    this.remove();
    return earlier.giveWay();
  }

  /** Accepts new text when the editor closes. Rewritings and half a line are discarded, unless the writer has changed them. */
  private readonly leave = () => {
    if (!this.isNewest) return;
    const { isRewriting, keepsPartialText } = this.options;
    const run = this.giveWay();
    const isUsable = !isRewriting && (keepsPartialText || !run.isRunning);
    run.stopAndSave();
    if (isUsable || run.isAccepted) run.keep();
    else run.discard();
  };

  private removeFromEditor(keepsTyped = false): DocumentRange | undefined {
    const { editor, isPlaced, earlier } = this;
    this.isPlaced = false;
    if (isPlaced && earlier) earlier.isPlaced = true;
    if (!isPlaced || !editor || editor.isDestroyed) return undefined;
    const remove = () => removeText(editor, this.callId, keepsTyped);
    return this.isAccepted && placeIsKept(editor.state, this.callId) ? keepAsStep(editor, remove) : remove();
  }

  private endRun() {
    this.endWaiting();
    this.editor?.off('transaction', this.follow);
    this.editor?.off('leave', this.leave);
    this.editor?.off('changeText', this.acceptChanged);
    this.editor?.off('beforeUndo', this.beforeUndo);
    window.removeEventListener('beforeunload', this.acceptRest);
    this.editor = null;
    removeRun(this.options.key, this);
    if (this.earlier?.editor) addRun(this.options.key, this.earlier);
    this.earlier = undefined;
  }

  /** Ends the versions before this one, which replaces them for good. */
  private endEarlier() {
    const { earlier } = this;
    this.earlier = undefined;
    earlier?.endEarlier();
    earlier?.endRun();
  }

  private set(change: Partial<TextRunState>) {
    const fields = Object.keys(change) as (keyof TextRunState)[];
    if (fields.every((field) => this.state[field] === change[field])) return;
    const { phase } = this.state;
    this.state = { ...this.state, ...change };
    if (this.state.phase !== phase) this.announce();
    runsChanged.emit();
  }

  /** Tells screen readers when the text is being written, and when it is ready. */
  private announce() {
    const { phase, words, error } = this.state;
    const announceText = (text: string) => tellScreenReader(text, 'afterwards');
    if (phase === 'writing') announceText(texts.translate('ai.generationControls.beingWritten'));
    else if (error) announceText(messageOf(error));
    else if (words) announceText(texts.translate('ai.generationControls.textReady', { smart_count: words }));
  }
}
