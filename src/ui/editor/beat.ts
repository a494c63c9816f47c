/*
 * Defines the `beat` node, which wraps other blocks, together with its HTML form, commands,
 * shortcuts, input rule and paste handling. A new beat comes from a command, from typing "| " at
 * the start of a line or from pasting lines that begin with it. These paths give it a fresh id and
 * first check that the selection does not start in a beat. The text that belongs to a beat is not
 * inside the node: it is the siblings that follow, which `clearBeat` deletes.
 */
import { findParentNodeClosestToPos, InputRule, mergeAttributes, Node } from '@tiptap/core';
import { Fragment, type Node as ProseMirrorNode, type Schema, Slice } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state';
import { findWrapping } from '@tiptap/pm/transform';
import type { ReactNodeViewProps } from '@tiptap/react';
import type { ComponentType } from 'react';
import { BeatView } from './BeatView';
import { flagAttribute, jsonAttribute, textAttribute } from './block-attributes';
import { blockView } from './block-view';
import { generateId } from './generate-id';
import { isWithin } from './transactions';

interface BeatOptions {
  /** The scene that the editor shows; the view finds it in `extension.options`. */
  sceneId: string | null;
  view: ComponentType<ReactNodeViewProps>;
}

/**
 * Extends Tiptap's own command types, so that calls such as `commands.setStoryBeat()` type-check.
 */
declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    beat: {
      setStoryBeat: () => ReturnType;
      toggleStoryBeat: () => ReturnType;
      unsetStoryBeat: () => ReturnType;
      /** Deletes the text of this beat: everything up to the next beat or the end of the document. */
      clearBeat: (beat: ProseMirrorNode) => ReturnType;
    };
  }
}

/** A block of the manuscript with the writer's instructions for the AI and the settings of one generation. */
export const Beat = Node.create<BeatOptions>({
  name: 'beat',
  // Higher than the priority of bold, which would treat Mod-Shift-b as its own Mod-b.
  priority: 150,
  group: 'block',
  content: '(paragraph | orderedList | bulletList | heading | blockquote | horizontalRule)+',
  selectable: true,
  isolating: false,
  defining: true,
  draggable: true,

  addOptions: () => ({ sceneId: null, view: BeatView }),

  // A missing HTML attribute reads back as the default, so a beat without `data-reasoning-effort`
  // gets "medium". Unreadable JSON in `data-model` or `data-inputs` becomes null.
  addAttributes: () => ({
    collapsed: flagAttribute('collapsed', 'data-collapsed'),
    prompt: textAttribute('prompt', 'data-prompt', null),
    model: jsonAttribute('model', 'data-model'),
    reasoningEffort: textAttribute('reasoningEffort', 'data-reasoning-effort', 'medium'),
    inputs: jsonAttribute('inputs', 'data-inputs'),
  }),

  // `renderHTML` writes only the class `story-beat`; `node-beat` is accepted on reading alone.
  parseHTML: () => [{ tag: 'div.story-beat' }, { tag: 'div.node-beat' }],

  renderHTML: ({ HTMLAttributes }) => ['div', mergeAttributes(HTMLAttributes, { class: 'story-beat' }), 0],

  addNodeView() {
    return blockView(this.options.view);
  },

  addCommands() {
    return {
      setStoryBeat:
        () =>
        ({ commands, state }) =>
          !isWithin(state.selection.$from, this.name) && commands.wrapIn(this.name, { id: generateId() }),
      toggleStoryBeat:
        () =>
        ({ commands, state }) =>
          isWithin(state.selection.$from, this.name) ? commands.unsetStoryBeat() : commands.setStoryBeat(),
      unsetStoryBeat:
        () =>
        ({ commands }) =>
          commands.lift(this.name),
      // `beat` must be the node object from the current document, because it is found by identity.
      // The command fails for an outdated node and when no text follows.
      clearBeat:
        (beat) =>
        ({ tr, dispatch }) => {
          // Searches `tr.doc` so that the positions include changes by earlier commands in the
          // same chain.
          const range = textWrittenFrom(beat, tr.doc);
          if (!range || range.from === range.to) return false;
          // Without `dispatch`, Tiptap only asks whether the command could run, so the document
          // must stay unchanged.
          if (dispatch) tr.delete(range.from, range.to);
          return true;
        },
    };
  },

  addKeyboardShortcuts() {
    return {
      'Mod-Shift-b': ({ editor }) => {
        editor.chain().beginParagraph().toggleStoryBeat().run();
        // The key counts as handled even where no beat is allowed. Otherwise it would make text bold.
        return true;
      },
      Backspace: ({ editor: { state, view } }) => {
        const transaction = deleteEmptyParagraphAbove(state);
        if (transaction) view.dispatch(transaction.scrollIntoView());
        // False lets the usual handling of Backspace go on when there was nothing to delete here.
        return !!transaction;
      },
    };
  },

  addInputRules() {
    return [
      new InputRule({
        find: /^\s*\|\s$/,
        // Returning null rejects the match, and the typed characters stay as ordinary text.
        handler: ({ state, range }) => {
          if (isWithin(state.selection.$from, this.name)) return null;
          const { tr } = state;
          // The block range must come from the document after the deletion. For a "|" in a
          // paragraph at position 0, the range 1 to 2 is deleted, and the empty paragraph to wrap
          // then spans 0 to 2.
          const start = tr.delete(range.from, range.to).doc.resolve(range.from);
          const block = start.blockRange();
          const wrapping = block && findWrapping(block, this.type, { id: generateId() });
          // There is no wrapping where the schema allows no beat around this block.
          if (!wrapping) return null;
          tr.wrap(block, wrapping);
        },
      }),
    ];
  },

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('beat:paste'),
        props: {
          // Inside a beat, pasted lines keep their "| ", since converting them would put beats
          // into a beat.
          transformPasted: (slice, { state }) =>
            isWithin(state.selection.$from, this.name) ? slice : markedLinesToBeats(slice, state.schema),
        },
      }),
    ];
  },
});

/**
 * Visits only the top-level blocks. With the beat at 10 and of size 6, further beats at 40 and 70
 * and a document of size 90, the result is 16 to 40: the minimum keeps the nearest beat. If the
 * next beat follows directly, both ends are equal.
 */
function textWrittenFrom(beat: ProseMirrorNode, doc: ProseMirrorNode) {
  let from = -1;
  let to = doc.content.size;
  doc.forEach((node, position) => {
    if (node === beat) from = position + node.nodeSize;
    else if (from >= 0 && node.type === beat.type) to = Math.min(to, position);
  });
  return from < 0 ? undefined : { from, to };
}

/** Deletes an empty paragraph above a beat, for Backspace at the start of a text block in the beat. */
function deleteEmptyParagraphAbove({ selection, tr }: EditorState): Transaction | undefined {
  const { $from, empty } = selection;
  const beat = findParentNodeClosestToPos($from, ({ type }) => type.name === 'beat');
  if (!beat || !empty || $from.parentOffset > 0 || !$from.parent.isTextblock) return;
  // This is null when the beat is the first block of its parent, and the next test then ends the
  // search.
  const above = tr.doc.resolve(beat.pos).nodeBefore;
  if (above?.type.name !== 'paragraph' || above.textContent.trim()) return;
  // With the beat at 12 and an empty paragraph of size 2 above it, this deletes 10 to 12. The
  // caller dispatches the transaction.
  return tr.delete(beat.pos - above.nodeSize, beat.pos);
}

/** Converts pasted lines that begin with "| " to beats. */
function markedLinesToBeats(slice: Slice, schema: Schema): Slice {
  const blocks = slice.content.content;
  const beats = blocks.map((block) => beatFromLine(block, schema));
  if (!beats.some((beat) => beat)) return slice;
  const content = Fragment.from(blocks.map((block, index) => beats[index] ?? block));
  // A new beat is a whole node, so its side of the slice must be closed, or its content could
  // merge into the text around the caret. Pasting "| a" and "b" with open depths 1 and 1 gives 0
  // and 1.
  return new Slice(content, beats[0] ? 0 : slice.openStart, beats.at(-1) ? 0 : slice.openEnd);
}

function beatFromLine(block: ProseMirrorNode, schema: Schema): ProseMirrorNode | undefined {
  // "| Go on" yields "Go on", and "| " alone yields an empty string, which still makes a beat.
  // Other blocks leave `text` undefined. Only plain text is taken, without marks.
  const [, text] = (block.isTextblock && /^\s*\|\s(.*)$/s.exec(block.textContent)) || [];
  if (text === undefined) return;
  // ProseMirror does not allow empty text nodes, so an empty line becomes a paragraph without
  // content.
  const paragraph = schema.node('paragraph', null, text ? schema.text(text) : undefined);
  return schema.node('beat', { id: generateId() }, paragraph);
}
