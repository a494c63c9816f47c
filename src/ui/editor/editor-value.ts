import type { Editor } from '@tiptap/core';
import { undo } from '@tiptap/pm/history';
import { DOMParser, type Node, type Schema } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { withBlockIds } from '#shared/documents/block-ids';
import {
  type DocumentNode,
  docToPlainText,
  type EditorDocument,
  plainTextToDoc,
} from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import { threeWayMerge } from '#shared/documents/three-way-merge';
import { isHistory, setUndrawnState } from '../kit/library-internals';
import { idTransaction } from './block-ids';
import { putAside, returnSteps } from './former-texts';
import { acceptedDocument, asShownIn, documentToSave, externalChange } from './pending-text-plugin';
import { readCaret } from './transactions';

export type EditorValue = EditorDocument | string | null | undefined;

/**
 * The editor's own steps after an undo or a redo of the story has replaced its text. Those that the text had before return. If it
 * had none, `returnOrKeep` keeps the present ones, because none of them was undone.
 */
type StepsAfterUndo = 'return' | 'returnOrKeep';

class TextReporter {
  /** The text that was reported or put there last. */
  private known: Node;

  constructor(
    private editor: Editor,
    private report: (document: EditorDocument) => void,
  ) {
    this.known = editor.state.doc;
    editor.on('update', ({ transaction }) => {
      if (!transaction.getMeta(idTransaction)) this.reportText();
    });
  }

  private reportText() {
    const written = documentToSave(this.editor.state);
    if (written.eq(this.known)) return;
    this.known = written;
    this.report(documentJson(written));
  }

  replace(incoming: Node, steps?: StepsAfterUndo) {
    const { view } = this.editor;
    try {
      const tr = externalChange(view.state, (text) => replaceChangedParts(text, incoming));
      putAside(this.editor);
      view.dispatch(tr.setMeta('preventUpdate', true));
      this.known = incoming;
      if (steps && returnSteps(this.editor)) return;
      if (steps !== 'returnOrKeep' || replacesWords(tr)) forgetHistory(this.editor);
    } catch (error) {
      // The editor keeps its text. React would remove it from the page if this error went on.
      console.warn('Failed to sync editor content', error);
    }
  }
}

const reporters = new WeakMap<Editor, TextReporter>();

/** Reports each new text of an editor, except those that `replaceDocument` puts there. */
export const reportChanges = (editor: Editor, report: (document: EditorDocument) => void) =>
  reporters.set(editor, new TextReporter(editor, report));

/**
 * Whether a change has moved a block, or put words or the edge of a block in the place of words. Steps that the writer has made
 * there cannot be undone any more, and half of a move would double what was moved.
 */
const replacesWords = ({ steps, docs, mapping }: Transform) =>
  steps.some(
    (step, index) =>
      mapping.getMirror(index) !== undefined ||
      (step instanceof ReplaceStep && step.slice.size > 0 && docs[index]!.textBetween(step.from, step.to)),
  );

/**
 * Replaces the text of an editor, focused or not, for undo, redo and restored revisions. Nothing is reported. The editor's
 * own undo history is cleared, unless `steps` says otherwise. Where a model's text is pending, use `mergeChanges`.
 */
export const replaceDocument = (editor: Editor, value: EditorDocument | string, steps?: StepsAfterUndo) =>
  reporters.get(editor)?.replace(readFor(editor, value), steps);

/**
 * Merges another author's changes of the known text into the editor, where the writer may have changed it too. Returns
 * whether every change could be merged.
 */
export function mergeChanges(
  editor: Editor,
  known: EditorValue,
  incoming: EditorValue,
  isUndo = false,
): boolean {
  const { view } = editor;
  readCaret(view);
  let isWhole = false;
  const merge = (text: Transform) => {
    isWhole = threeWayMerge(text, readFor(editor, known), readFor(editor, incoming));
  };
  const tr = externalChange(view.state, merge, isUndo);
  if (tr.docChanged) putAside(editor);
  view.dispatch(tr);
  // The changed passage may be one in whose place a model's text waits. The page shows nothing new, but has another text to save.
  if (!tr.docChanged) editor.emit('update', { editor, transaction: tr, appendedTransactions: [] });
  // The old steps would lead to texts that nobody has written.
  else if (!isUndo || !returnSteps(editor)) forgetHistory(editor);
  return isWhole;
}

/** Clears the undo history. A plugin that is removed and added again starts with a new state; the others keep theirs. */
export function forgetHistory(editor: Editor) {
  const { state, view } = editor;
  const { plugins } = state;
  const withoutHistory = plugins.filter((plugin) => !isHistory(plugin));
  setUndrawnState(view, state.reconfigure({ plugins: withoutHistory }).reconfigure({ plugins }));
  editor.emit('forget', { editor });
}

/** The text before the last step of an editor. It includes a model's text that this step has accepted. */
export function textBeforeLastStep({ state }: Editor): EditorDocument {
  let before = state;
  undo(state, (back) => {
    before = state.apply(back);
  });
  return documentJson(acceptedDocument(before));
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
  const document = typeof value === 'string' ? readHtml(schema, value) : value;
  return schema.node(
    'doc',
    null,
    withBlockIds(document).content.flatMap((block) => readBlock(schema, block)),
  );
}

function readHtml(schema: Schema, html: string): EditorDocument {
  const { body } = new window.DOMParser().parseFromString(html, 'text/html');
  return documentJson(DOMParser.fromSchema(schema).parse(body));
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
