import { Extension } from '@tiptap/core';
import { TextSelection } from '@tiptap/pm/state';

/**
 * Enter in place of text that spans several blocks: the text goes first, then what is left is split. In one go the
 * framework would fail, or lose text, wherever the blocks stand in different sections, lists or beats.
 */
export const EnterOverSelection = Extension.create({
  name: 'enterOverSelection',
  priority: 150,

  addKeyboardShortcuts() {
    return {
      Enter: ({ editor }) => {
        const { selection } = editor.state;
        if (!(selection instanceof TextSelection) || selection.$from.sameParent(selection.$to)) return false;
        return editor
          .chain()
          .deleteSelection()
          .command(({ commands }) => commands.splitListItem('listItem') || commands.splitBlock())
          .scrollIntoView()
          .run();
      },
    };
  },
});
