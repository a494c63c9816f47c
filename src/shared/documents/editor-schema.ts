import { Schema, type SchemaSpec } from '@tiptap/pm/model';
import { DEFAULT_LABEL_COLOR } from '../records/labels';
import type { EditorDocument } from './document';
import { parseEditorDocument, refuseTooDeep } from './stored';

/*
 * The nodes and marks of every text. The editor builds them from its extensions and cannot open anything else; this
 * is the same list for those who have no editor. What it holds beside that are the kinds of the attributes: the
 * editor trusts those that it reads, and a title that is no text would take its page down.
 */

const id = { default: null, validate: 'string|null' };
const flag = { default: false, validate: 'boolean|null' };
const text = { default: null, validate: 'string|null' };
const record = { default: null, validate: isRecordOrNull };

function isRecordOrNull(value: unknown): void {
  if (typeof value !== 'object' || Array.isArray(value)) throw new RangeError('Expected an object or null');
}

const spec = {
  nodes: {
    paragraph: { content: 'inline*', group: 'block', attrs: { id, textAlign: text } },
    beat: {
      content: '(paragraph | orderedList | bulletList | heading | blockquote | horizontalRule)+',
      group: 'block',
      attrs: {
        id,
        collapsed: flag,
        prompt: text,
        model: record,
        reasoningEffort: { ...text, default: 'medium' },
        inputs: record,
      },
    },
    blockquote: { content: 'block+', group: 'block', attrs: { id } },
    bulletList: { content: 'listItem+', group: 'block list', attrs: { id } },
    doc: { content: 'block+' },
    hardBreak: { group: 'inline', inline: true },
    heading: {
      content: 'inline*',
      group: 'block',
      attrs: { id, textAlign: text, level: { default: 1, validate: 'number' } },
    },
    horizontalRule: { group: 'block', attrs: { id } },
    listItem: { content: 'paragraph block*', attrs: { id } },
    orderedList: {
      content: 'listItem+',
      group: 'block list',
      attrs: { id, start: { default: 1, validate: 'number' }, type: text },
    },
    text: { group: 'inline' },
    collapsible: {
      content: 'block+',
      group: 'block',
      attrs: {
        id,
        collapsed: flag,
        title: { ...text, default: 'Untitled Section' },
        hideFromAi: flag,
        excludeFromWordCount: flag,
        color: { ...text, default: DEFAULT_LABEL_COLOR },
      },
    },
    loreAddition: {
      content: 'block+',
      group: 'block',
      attrs: { id, collapsed: flag, entry: { default: null }, field: text, replace: flag },
    },
  },
  marks: {
    aiInteraction: {
      attrs: {
        callId: text,
        isPending: flag,
        isQueued: flag,
        isThinking: flag,
        thinkingLabel: text,
        thinkingExpanded: flag,
        isProcessing: flag,
        processingLabel: text,
      },
    },
    bold: {},
    italic: {},
    strike: {},
    underline: {},
    highlight: { attrs: { color: { default: 'yellow', validate: 'string|null' } } },
  },
} satisfies SchemaSpec;

export const editorSchemas = {
  /** The manuscript's. */
  scene: new Schema(spec),
  /** Notes and codex texts have no beats. */
  plain: new Schema({ ...spec, nodes: withoutBeat(spec.nodes) }),
};

function withoutBeat({ beat: _, ...nodes }: typeof spec.nodes): SchemaSpec['nodes'] {
  return nodes;
}

export type EditorKind = keyof typeof editorSchemas;

/** A document from outside, as it may be stored. One that the editor would not show as it is fails with the reason. */
export function requireEditorDocument(value: unknown, editor: EditorKind): EditorDocument {
  refuseTooDeep(value);
  const document = parseEditorDocument(value);
  if (!document) throw new Error('The text is not a document: it needs the type "doc" and a list of blocks.');
  try {
    editorSchemas[editor].nodeFromJSON(document).check();
  } catch (error) {
    throw new Error(`The editor cannot open this document: ${(error as Error).message.slice(0, 300)}`);
  }
  return document;
}
