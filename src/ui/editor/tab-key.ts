import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';

/**
 * Who means to indent a line by Tab stays in the text, instead of writing on in whatever field comes next. Lists are
 * asked first, but for the Tab that follows Escape: it leads on, or back with Shift, as everywhere on a page. A card
 * closes with Escape: there the second Tab does.
 */
export const TabKey = Extension.create({
  name: 'tabKey',
  priority: 1,

  addProseMirrorPlugins() {
    let isLeaving = false;
    return [
      new Plugin({
        key: new PluginKey('tabKey'),
        props: {
          handleDOMEvents: {
            keydown(_, { key }) {
              const leaves = isLeaving && key === 'Tab';
              // Shift is pressed before the Tab that it turns around.
              if (key !== 'Shift') isLeaving = key === 'Escape';
              return leaves;
            },
          },
          handleKeyDown({ dom }, { key, ctrlKey, altKey, metaKey }) {
            const isKept = key === 'Tab' && !ctrlKey && !altKey && !metaKey;
            if (isKept) isLeaving = dom.closest('[role=dialog]') !== null;
            return isKept;
          },
        },
      }),
    ];
  },
});
