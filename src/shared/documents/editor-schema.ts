import { Schema, type SchemaSpec } from '@tiptap/pm/model';
import { DEFAULT_LABEL_COLOR } from '../records/labels';
import type { EditorDocument } from './document';
import { parseEditorDocument, refuseTooDeep } from './nesting-limit';

/*
 * The schema of all texts, for code that has no editor. The editor builds the same nodes and marks from its extensions,
 * and cannot open any others. This schema also checks the types of attributes: the editor does not, and a title that is
 * no text would crash its page.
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
  /** The schema of scenes. */
  scene: new Schema(spec),
  /** The schema of notes and lore texts, which have no beats. */
  plain: new Schema({ ...spec, nodes: withoutBeat(spec.nodes) }),
};

function withoutBeat({ beat: _, ...nodes }: typeof spec.nodes): SchemaSpec['nodes'] {
  return nodes;
}

export type EditorKind = keyof typeof editorSchemas;

/**
 * Checks a document from outside before it is stored. Throws an error with the reason if the editor would not show it
 * unchanged.
 */
export function requireEditorDocument(value: unknown, editor: EditorKind): EditorDocument {
  refuseTooDeep(value);
  const document = parseEditorDocument(value);
  if (!document) throw new Error('The text is not a document: it needs the type "doc" and a list of blocks.');
  try {
    editorSchemas[editor].nodeFromJSON(document).check();
  } catch (error) {
    // The reason quotes the text. A model may read it, and must not see what the writer hides.
    const reason = (error as Error).message.replace(/"(?:\\.|[^"\\])*"/g, '"…"');
    throw new Error(`The editor cannot open this document: ${reason.slice(0, 300)}`);
  }
  return document;
}
