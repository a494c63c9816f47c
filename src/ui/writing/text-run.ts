import type { Editor, EditorEvents } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { countWords, type DocumentNode, type EditorDocument } from '#shared/documents/index';
import { toError } from '#shared/errors';
import { documentJson } from '../editor/hosted-document';
import {
  acceptText,
  awaitText,
  endText,
  isByModel,
  isEditedByWriter,
  isStored,
  pendingWords,
  placeIsKept,
  removeText,
  showText,
} from '../editor/model-at-work';
import { type PendingPlace, piecesOf } from '../editor/pending-text';
import type { DocumentRange } from '../editor/transactions';
import { texts } from '../i18n';
import { enterText } from '../kit/enter';
import { forgetRun, keepRun, tellOfRuns } from './runs';

export interface TextRunState {
  /** `over`: nothing more comes, and the writer decides. */
  phase: 'waiting' | 'thinking' | 'writing' | 'over' | 'failed';
  words: number;
  reasoning: string;
  error: Error | null;
  /** The writer has deleted the text. Their undo brings it back. */
  isHidden: boolean;
}

/** What a run hears from its model. */
export interface TextRunCallbacks {
  onData: (piece: { text: string }) => void;
  onReasoning: (piece: { text: string }) => void;
  onComplete: () => void;
  onError: (error: unknown) => void;
  /** Stopped, perhaps from elsewhere. */
  onCancel: () => void;
}

export interface TakenText {
  textBefore: EditorDocument;
  prose: string;
}

export interface TextOrder {
  /** Names the place. One run at a time has it. */
  key: string;
  editor: Editor;
  /** Where the text comes, as the document stands. Null when there is no such place any more. */
  findPlace: (doc: Node) => PendingPlace | null;
  /** Stands there until the first words come; without one a passage shows that it will be rewritten. */
  label?: string;
  /** All that was written until now, as blocks. */
  read: (text: string) => DocumentNode[];
  /** Asks the model; returns what stops it. */
  ask: (callId: string, callbacks: TextRunCallbacks) => () => void;
  onTaken?: (taken: TakenText) => void;
  onFailed?: (error: Error) => void;
  /** What there is when the model fails is worth taking, and so it is when the place has gone that it was asked at. */
  isLasting?: boolean;
  /** The text's own undo takes it back; otherwise `onTaken` sees to that. */
  isOwnStep?: boolean;
  /** Others of the same rewriting follow. What the writer takes of them is one step, and whoever asks for them sees to it. */
  isPart?: boolean;
  /** What was written until then stays in sight. */
  keepsFailedText?: boolean;
}

/** In milliseconds. A power cut takes no more of what the writer has read. */
const savedEvery = 1000;

/** In characters. What comes faster is drawn in the next pictures: in between the writer can stop it. */
const mostAtOnce = 20_000;

/**
 * One text that a model writes, from the request until the writer has taken or dropped it. The run alone starts and ends
 * the work of the model, and it ends with the place that it writes at.
 */
export class TextRun {
  readonly callId: string = crypto.randomUUID();
  state: TextRunState = { phase: 'waiting', words: 0, reasoning: '', error: null, isHidden: false };
  private text = '';
  /** How much of the text has been drawn. */
  private drawn = 0;
  private savedAt = performance.now();
  private onDrawn: (() => void) | undefined;
  private reasoning = '';
  private editor: Editor | null = null;
  /** Something of it stands in the editor. */
  private isPlaced = false;
  private frame: number | undefined;
  private stopModel: (() => void) | undefined;

  constructor(private readonly order: TextOrder) {
    keepRun(order.key, this);
    this.enter(order.editor);
    this.stopModel = order.ask(this.callId, {
      onData: ({ text }) => {
        this.text += text;
        this.frame ??= requestAnimationFrame(this.show);
      },
      onReasoning: ({ text }) => {
        this.reasoning += text;
        this.frame ??= requestAnimationFrame(this.show);
      },
      onComplete: () => this.whenDrawn(() => this.complete()),
      onError: (error) => this.whenDrawn(() => this.fail(toError(error))),
      onCancel: () => this.isAtWork && this.stop(),
    });
  }

  get isAtWork() {
    return this.stopModel !== undefined;
  }

  private enter(editor: Editor) {
    const place = this.order.findPlace(editor.state.doc);
    if (!place) return;
    this.editor = editor;
    editor.on('transaction', this.follow);
    editor.on('leave', this.leave);
    awaitText(editor, { callId: this.callId, place, label: this.order.label });
    this.isPlaced = true;
  }

  /** No more comes. What there is waits for the writer. */
  stop() {
    this.endText();
    if (this.state.phase === 'failed') return;
    if (this.text.trim()) this.set({ phase: 'over' });
    else this.drop();
  }

  /** Unless they write elsewhere in the text, the writer goes on behind it: their next letter and undo belong there. */
  take(isElsewhere = !this.editor?.isFocused) {
    this.endWork();
    const { editor, callId } = this;
    const end = editor && piecesOf(editor.state.doc, callId).at(-1)?.to;
    if (end && isElsewhere) enterText(editor, end);
    this.keep();
  }

  /** Answers where the passage is again that the text stood in the place of. */
  drop(): DocumentRange | null {
    this.endWork();
    const passage = this.clear();
    this.end();
    return passage;
  }

  private keep(isStep = true) {
    this.endWork();
    const { editor, callId } = this;
    const prose = editor ? pendingWords(editor.state, callId).trim() : '';
    if (!editor || !prose) return void this.drop();
    const textBefore = documentJson(acceptText(editor, callId, this.order));
    this.end();
    if (isStep) this.order.onTaken?.({ textBefore, prose });
  }

  private complete() {
    if (!this.text.trim())
      return this.fail(new Error(texts.translate('ai.generationControls.nothingWritten')));
    this.endText();
    this.set({ phase: 'over' });
  }

  private fail(error: Error) {
    this.endText();
    // What the writer has read is theirs to throw away.
    const isKept = this.order.isLasting && this.text.trim() !== '';
    if (!isKept && !this.order.keepsFailedText) this.clear();
    this.set({ phase: isKept ? 'over' : 'failed', error });
    this.order.onFailed?.(error);
  }

  private whenDrawn(end: () => void) {
    if (this.text.length - this.drawn <= mostAtOnce) end();
    else this.onDrawn = end;
  }

  /** At most once for each picture that the page draws. */
  private readonly show = () => {
    this.drawOn();
    if (this.drawn < this.text.length) this.frame ??= requestAnimationFrame(this.show);
    else this.onDrawn?.();
  };

  private drawOn() {
    this.frame = undefined;
    this.drawn = Math.min(this.drawn + mostAtOnce, this.text.length);
    this.draw();
  }

  private draw() {
    const { editor, callId, reasoning } = this;
    const text = this.text.slice(0, this.drawn);
    if (text.trim() && editor && !this.state.isHidden) {
      const isSaved = performance.now() - this.savedAt >= savedEvery;
      if (isSaved) this.savedAt = performance.now();
      if (!showText(editor, callId, this.order.read(text), isSaved)) return this.hide();
      this.set({ words: this.countWords() });
    }
    if (!this.isAtWork) return;
    this.set({ reasoning, phase: text.trim() ? 'writing' : reasoning ? 'thinking' : 'waiting' });
  }

  private endWork() {
    const { stopModel } = this;
    this.stopModel = undefined;
    this.onDrawn = undefined;
    if (this.frame !== undefined) {
      cancelAnimationFrame(this.frame);
      this.drawOn();
    }
    // The writer has stopped what they have seen.
    this.text = this.text.slice(0, this.drawn);
    stopModel?.();
  }

  /** What there is waits for the writer, and is saved with the rest. */
  private endText() {
    if (!this.isAtWork) return;
    this.endWork();
    if (this.editor) endText(this.editor, this.callId);
  }

  private countWords = () =>
    this.editor ? countWords(pendingWords(this.editor.state, this.callId), 'en') : 0;

  private readonly follow = ({ editor, transaction }: EditorEvents['transaction']) => {
    if (!transaction.docChanged || isByModel(transaction)) return;
    const isLost = this.order.isLasting && !this.order.findPlace(editor.state.doc);
    // What was written for a beat stays when the writer deletes that. Their next undo is for the beat.
    if (isLost) queueMicrotask(() => this.keep(false));
    else if (!this.isPlaced) return;
    else if (placeIsKept(editor.state, this.callId)) this.set({ isHidden: false, words: this.countWords() });
    // Another version of the text has no room for this one.
    else if (transaction.getMeta('preventUpdate')) this.drop();
    else this.hide();
  };

  private hide() {
    this.endText();
    if (!this.text.trim() || this.state.phase === 'failed') return void this.drop();
    this.set({ phase: 'over', isHidden: true });
  }

  /** The editor goes away. What is stored with its text is the writer's, and so is what they have worked on. */
  private readonly leave = () => {
    const { editor, callId, order } = this;
    const isWorthKeeping = order.isLasting || !this.isAtWork || isEditedByWriter(editor!.state, callId);
    this.endText();
    if (isWorthKeeping && isStored(editor!.state, callId)) this.keep();
    else this.drop();
  };

  private leaveEditor() {
    this.editor?.off('transaction', this.follow);
    this.editor?.off('leave', this.leave);
    this.editor = null;
  }

  private clear(): DocumentRange | null {
    const { editor, isPlaced } = this;
    this.isPlaced = false;
    return isPlaced && editor && !editor.isDestroyed ? removeText(editor, this.callId) : null;
  }

  private end() {
    this.leaveEditor();
    forgetRun(this.order.key, this);
  }

  private set(change: Partial<TextRunState>) {
    const fields = Object.keys(change) as (keyof TextRunState)[];
    if (fields.every((field) => this.state[field] === change[field])) return;
    this.state = { ...this.state, ...change };
    tellOfRuns();
  }
}
