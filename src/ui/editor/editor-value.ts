import type { Editor, EditorEvents } from '@tiptap/core';
import { DOMParser, type Node, type Schema } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import {
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  plainTextToDoc,
} from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import { threeWayMerge } from '#shared/documents/three-way-merge';
import { idTransaction } from './block-ids';
import { isHistory } from './library-internals';
import { holdsModelText } from './pending-text';
import {
  acceptOldTexts,
  asShownIn,
  documentToSave,
  externalChange,
  holdsPendingText,
} from './pending-text-plugin';
import { readCaret } from './transactions';

export type EditorValue = EditorDocument | string | null | undefined;

/**
 * Keeps the text of an editor and the value of its host in sync. A new value replaces the text only when the host has
 * returned every reported change and the editor has no focus. Undo, redo and restored revisions use `replace`, which
 * skips these checks. Pending text of a model stays in place.
 */
export class ValueSync {
  /** The text that the host and the editor last agreed on: the value last taken, or the text last reported. */
  private known: Node;
  private isUnsaved = false;
  /**
   * The texts before the latest changes. Answers may arrive in the wrong order, and a value among these is outdated.
   */
  private outdatedTexts: Node[] = [];

  constructor(
    private editor: Editor,
    /** The value with which the editor was created. */
    private initial: EditorValue,
    private report: (document: EditorDocument) => void,
  ) {
    this.known = editor.state.doc;
    editor.on('update', this.reportChange);
    syncs.set(editor, this);
  }

  private reportChange = ({ transaction }: EditorEvents['update']) => {
    if (!transaction.getMeta(idTransaction)) this.reportText();
  };

  private reportText() {
    const written = documentToSave(this.editor.state);
    if (written.eq(this.known)) return;
    this.outdatedTexts = [...this.outdatedTexts.slice(-99), this.known];
    this.known = written;
    this.isUnsaved = true;
    this.report(documentJson(this.known));
  }

  accept(value: EditorValue) {
    if (value === this.initial) return acceptOldTexts(this.editor);
    if (value === null || value === undefined) return;
    this.initial = undefined;
    if (value === jsonCache.get(this.known)) {
      this.isUnsaved = false;
      return;
    }
    const { editor } = this;
    const incoming = readFor(editor, value);
    if (incoming.eq(this.known) || incoming.eq(documentToSave(editor.state))) {
      this.known = incoming;
      this.isUnsaved = false;
    } else if (!this.isUnsaved && !editor.isFocused) {
      if (!this.outdatedTexts.some((earlier) => earlier.eq(incoming))) this.replaceBy(incoming);
    }
  }

  replace(value: EditorDocument | string, keepsSteps?: boolean) {
    this.replaceBy(readFor(this.editor, value), keepsSteps);
  }

  private replaceBy(incoming: Node, keepsSteps = false) {
    const { view } = this.editor;
    try {
      const tr = externalChange(view.state, (text, read) => replaceChangedParts(text, read(incoming)));
      view.dispatch(tr.setMeta('preventUpdate', true));
      if (!keepsSteps || replacesWords(tr)) forgetOldSteps(this.editor);
      this.known = incoming;
      this.isUnsaved = false;
      this.outdatedTexts = [];
      // The incoming text may lack text of a model that is still pending here, so the joined text is reported and
      // saved.
      if (holdsModelText(view.state.doc)) this.reportText();
    } catch (error) {
      // The editor keeps its text. React would remove it from the page if this error went on.
      console.warn('Failed to sync editor content', error);
    }
  }
}

const syncs = new WeakMap<Editor, ValueSync>();

/** Whether a change has put words in the place of others. Steps that the writer has made there cannot be undone any more. */
const replacesWords = ({ steps, docs }: Transform) =>
  steps.some((step, index) => {
    if (!(step instanceof ReplaceStep)) return false;
    const { content } = step.slice;
    return content.textBetween(0, content.size) && docs[index]!.textBetween(step.from, step.to);
  });

/**
 * Replaces the text of an editor, focused or not, for undo, redo and restored revisions. Nothing is reported. The editor's
 * own undo history is cleared, unless `keepsSteps` says that none of its steps was undone.
 */
export const replaceDocument = (editor: Editor, value: EditorDocument | string, keepsSteps?: boolean) =>
  syncs.get(editor)?.replace(value, keepsSteps);

/**
 * Merges another author's changes of the known text into the editor, where the writer may have changed it too. Returns
 * whether every change could be merged.
 */
export function mergeChanges(
  editor: Editor,
  known: EditorValue,
  incoming: EditorValue,
  { isUndo = false } = {},
): boolean {
  const { view } = editor;
  readCaret(view);
  let isWhole = false;
  const merge = (text: Transform, read: (stored: Node) => Node) => {
    isWhole = threeWayMerge(text, read(readFor(editor, known)), read(readFor(editor, incoming)));
  };
  const tr = externalChange(view.state, merge, { isMerge: true, isUndo });
  if (!tr.docChanged) return isWhole;
  view.dispatch(tr);
  forgetOldSteps(editor);
  return isWhole;
}

/**
 * Clears the undo history after a change from outside, as its steps would lead to texts that nobody has written. While a
 * text of a model is pending, only they have what the writer has typed and undone in it.
 */
const forgetOldSteps = (editor: Editor) => holdsPendingText(editor.state) || forgetHistory(editor);

/**
 * Clears the undo history. A plugin that is removed and added again starts with a new state; the others keep theirs.
 */
export function forgetHistory(editor: Editor) {
  const { state, view } = editor;
  const { plugins } = state;
  const withoutHistory = plugins.filter((plugin) => !isHistory(plugin));
  view.updateState(state.reconfigure({ plugins: withoutHistory }).reconfigure({ plugins: [...plugins] }));
  editor.emit('forget', { editor });
}

const jsonCache = new WeakMap<Node, DocumentNode>();

/** The stored form of a document. Blocks that did not change since the last call are the same objects again. */
export function documentJson(node: Node): EditorDocument {
  return nodeJson(node) as EditorDocument;
}

function nodeJson(node: Node): DocumentNode {
  const cached = jsonCache.get(node);
  if (cached) return cached;
  const json: DocumentNode = node.isTextblock || node.isLeaf ? node.toJSON() : blockJson(node);
  jsonCache.set(node, json);
  return json;
}

function blockJson(node: Node): DocumentNode {
  const json: DocumentNode = { type: node.type.name };
  if (Object.keys(node.attrs).length) json.attrs = node.attrs;
  if (node.childCount) json.content = node.content.content.map(nodeJson);
  return json;
}

const readFor = ({ schema, state }: Editor, value: EditorValue) =>
  asShownIn(state, readDocument(schema, value));

/**
 * Reads a stored document, or HTML. A block that needs a parent gets one. A block that the editor cannot hold becomes
 * plain paragraphs with its text.
 */
export function readDocument(schema: Schema, value: EditorValue): Node {
  if (typeof value === 'string') {
    const { body } = new window.DOMParser().parseFromString(value, 'text/html');
    return DOMParser.fromSchema(schema).parse(body);
  }
  const blocks = (value?.content ?? []).flatMap((block) => readBlock(schema, block));
  return blocks.length ? schema.node('doc', null, blocks) : schema.topNodeType.createAndFill()!;
}

function readBlock(schema: Schema, block: DocumentNode): Node[] {
  try {
    const read = schema.nodeFromJSON(block);
    // Marks belong to text: a document must not contain blocks with marks.
    const node = read.isInline ? read : read.mark([]);
    node.check();
    const around = schema.topNodeType.contentMatch.findWrapping(node.type);
    if (!around) throw new RangeError(`Nothing can stand around a ${node.type.name}`);
    return [around.reduceRight((inner, type) => type.create(null, inner), node)];
  } catch (error) {
    console.warn('A block of a document could not be read; its text is kept.', error);
    return plainTextToDoc(docToPlainText(block)).content.map((paragraph) => schema.nodeFromJSON(paragraph));
  }
}
