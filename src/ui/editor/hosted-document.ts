import type { Editor, EditorEvents } from '@tiptap/core';
import { DOMParser, type Node, type Schema } from '@tiptap/pm/model';
import type { Transaction } from '@tiptap/pm/state';
import { ReplaceStep } from '@tiptap/pm/transform';
import {
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  plainTextToDoc,
} from '#shared/documents/index';
import { idTransaction } from './block-ids';
import { isHistory } from './library-insides';

export type HostedValue = EditorDocument | string | null | undefined;

/**
 * Keeps an editor's text and its host's value in step. The writer's text goes out with every change. A value that
 * comes in takes its place only while nothing is at stake: no change that the host has not handed back yet, no AI text
 * streaming in, no writer at work. Undo, redo and restoring a revision use `replace`, which asks none of this.
 */
export class HostedDocument {
  /** What the host and the editor last agreed on: its value that was taken, or the text that was last reported. */
  private known: Node;
  private isUnsaved = false;
  /** An answer may overtake a later one: a value that the writer has already left behind is no news. */
  private leftBehind: Node[] = [];

  constructor(
    private editor: Editor,
    private initial: HostedValue,
    private report: (document: EditorDocument) => void,
  ) {
    this.known = editor.state.doc;
    editor.on('update', this.reportChange);
    hosted.set(editor, this);
  }

  private reportChange = ({ editor, transaction }: EditorEvents['update']) => {
    if (transaction.getMeta(idTransaction)) return;
    this.leftBehind = [...this.leftBehind.slice(-99), this.known];
    this.known = editor.state.doc;
    this.isUnsaved = true;
    this.report(documentJson(this.known));
  };

  accept(value: HostedValue) {
    if (value === null || value === undefined || value === this.initial) return;
    this.initial = undefined;
    if (value === documents.get(this.known)) {
      this.isUnsaved = false;
      return;
    }
    const { editor } = this;
    const incoming = readDocument(editor.schema, value);
    if (incoming.eq(this.known) || incoming.eq(editor.state.doc)) {
      this.known = incoming;
      this.isUnsaved = false;
    } else if (!this.isUnsaved && !editor.isFocused && !isStreaming(editor.state.doc)) {
      if (!this.leftBehind.some((earlier) => earlier.eq(incoming))) this.replaceBy(incoming);
    }
  }

  replace(value: EditorDocument | string) {
    this.replaceBy(readDocument(this.editor.schema, value));
  }

  private replaceBy(incoming: Node) {
    const { view } = this.editor;
    const { tr } = view.state;
    try {
      replaceWhatDiffers(tr, incoming);
      view.dispatch(tr.setMeta('preventUpdate', true).setMeta('addToHistory', false));
      forgetHistory(this.editor);
      this.known = incoming;
      this.isUnsaved = false;
      this.leftBehind = [];
    } catch (error) {
      console.warn('Failed to sync editor content', error);
    }
  }
}

/** The caret, the line at the top and what is folded stay where they are in all the rest of the text. */
function replaceWhatDiffers(transaction: Transaction, incoming: Node) {
  const { doc } = transaction;
  const from = doc.content.findDiffStart(incoming.content);
  const end = doc.content.findDiffEnd(incoming.content);
  if (from === null || !end) return;
  // What was repeated or taken out once of several can be found equal from both sides.
  const overlap = Math.max(0, from - Math.min(end.a, end.b));
  const slice = incoming.slice(from, end.b + overlap);
  transaction.step(new ReplaceStep(from, end.a + overlap, slice));
}

const hosted = new WeakMap<Editor, HostedDocument>();

/**
 * Puts a stored text into its editor, focused or not, for undo, redo and restoring a revision. Nothing is reported, and
 * the writer cannot undo past it.
 */
export const replaceDocument = (editor: Editor, value: EditorDocument | string) =>
  hosted.get(editor)?.replace(value);

function isStreaming(doc: Node): boolean {
  const mark = doc.type.schema.marks.aiInteraction;
  return !!mark && doc.rangeHasMark(0, doc.content.size, mark);
}

/** A plugin that leaves and comes back starts anew; all others keep their state. */
export function forgetHistory({ state, view }: Editor) {
  const { plugins } = state;
  const withoutHistory = plugins.filter((plugin) => !isHistory(plugin));
  view.updateState(state.reconfigure({ plugins: withoutHistory }).reconfigure({ plugins: [...plugins] }));
}

const documents = new WeakMap<Node, DocumentNode>();

/** The stored form of a document. Blocks that did not change since the last call are the same objects again. */
export function documentJson(node: Node): EditorDocument {
  return nodeJson(node) as EditorDocument;
}

function nodeJson(node: Node): DocumentNode {
  const known = documents.get(node);
  if (known) return known;
  const json: DocumentNode = node.isTextblock || node.isLeaf ? node.toJSON() : blockJson(node);
  documents.set(node, json);
  return json;
}

function blockJson(node: Node): DocumentNode {
  const json: DocumentNode = { type: node.type.name };
  if (Object.keys(node.attrs).length) json.attrs = node.attrs;
  if (node.childCount) json.content = node.content.content.map(nodeJson);
  return json;
}

/** Reads a stored document, or HTML. A block that the editor cannot hold keeps its words as plain paragraphs. */
export function readDocument(schema: Schema, value: HostedValue): Node {
  if (typeof value === 'string') {
    const { body } = new window.DOMParser().parseFromString(value, 'text/html');
    return DOMParser.fromSchema(schema).parse(body);
  }
  const blocks = (value?.content ?? []).flatMap((block) => readBlock(schema, block));
  return blocks.length ? schema.node('doc', null, blocks) : schema.topNodeType.createAndFill()!;
}

function readBlock(schema: Schema, block: DocumentNode): Node[] {
  try {
    const node = schema.nodeFromJSON(block);
    node.check();
    return [node];
  } catch (error) {
    console.warn('A block of a document could not be read; its text is kept.', error);
    return plainTextToDoc(docToPlainText(block)).content.map((paragraph) => schema.nodeFromJSON(paragraph));
  }
}
