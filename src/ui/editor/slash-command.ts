import { Extension } from '@tiptap/core';
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state';

/** The "/" and what was typed after it, up to the caret. */
export interface SlashTrigger {
  from: number;
  to: number;
  query: string;
}

interface SlashCommandStorage {
  /** The key handler of the open menu. It returns whether the menu has used the key. */
  onKeyDown: ((event: KeyboardEvent) => boolean) | null;
}

declare module '@tiptap/core' {
  interface Storage {
    slashCommand: SlashCommandStorage;
  }
}

export const slashCommandKey = new PluginKey<SlashTrigger | null>('slashCommand');

/** Watches for a "/" typed at the start of a top-level paragraph. The menu itself is drawn by `SlashMenu`. */
export const SlashCommand = Extension.create<object, SlashCommandStorage>({
  name: 'slashCommand',
  priority: 200,

  addStorage: () => ({ onKeyDown: null }),

  addProseMirrorPlugins() {
    const { storage } = this;
    return [
      new Plugin<SlashTrigger | null>({
        key: slashCommandKey,
        state: {
          init: () => null,
          apply(transaction, previous, _before, state) {
            // Only typing opens the menu. A caret that moves into a text with a slash does not.
            if (!transaction.docChanged && !(previous && transaction.selectionSet)) return previous;
            const trigger = findSlashTrigger(state);
            const isSame = trigger?.from === previous?.from && trigger?.query === previous?.query;
            return isSame ? previous : trigger;
          },
        },
        props: {
          handleKeyDown: (_view, event) => storage.onKeyDown?.(event) ?? false,
        },
      }),
    ];
  },
});

function findSlashTrigger({ selection: { $from, empty } }: EditorState): SlashTrigger | null {
  const { parent, parentOffset, depth } = $from;
  if (!empty || depth !== 1 || parentOffset === 0 || parent.type.name !== 'paragraph') return null;
  // Two spaces close the menu. It stays closed, because no command has a name with two spaces.
  if (!parent.firstChild?.text?.startsWith('/') || parent.textContent.endsWith('  ')) return null;
  return { from: $from.start(), to: $from.pos, query: parent.textBetween(1, parentOffset) };
}
