import { Extension } from '@tiptap/core';
import { Plugin, PluginKey } from '@tiptap/pm/state';

/**
 * Who means to indent a line by Tab stays in the text, instead of writing on in whatever field comes next. Lists are
 * asked first, and after Escape the key leads on as everywhere on a page. A card closes with Escape: there the second Tab
 * does.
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
          handleKeyDown({ dom }, { key, ctrlKey, altKey, metaKey }) {
            const isKept = key === 'Tab' && !isLeaving && !ctrlKey && !altKey && !metaKey;
            isLeaving = key === 'Escape' || (isKept && dom.closest('[role=dialog]') !== null);
            return isKept;
          },
        },
      }),
    ];
  },
});
