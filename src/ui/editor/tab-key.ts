import { pluginExtension } from './plugin-extension';

/**
 * Keeps the focus in the text when the writer presses Tab, for example to indent a line. Lists handle Tab first. After
 * Escape it moves the focus as usual. In a dialog, which Escape would close, the second Tab does so.
 */
export const TabKey = pluginExtension(
  'tabKey',
  () => {
    let isLeaving = false;
    return {
      props: {
        handleDOMEvents: {
          keydown(_, { key }) {
            const leaves = isLeaving && key === 'Tab';
            // Shift is ignored, because Shift+Tab after Escape must leave the text as well.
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
    };
  },
  { priority: 1 },
);
