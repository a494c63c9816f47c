import type { Editor } from '@tiptap/core';
import { pluginExtension } from './plugin-extension';

const isTab = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key === 'Tab' && !ctrlKey && !altKey && !metaKey;

/**
 * Keeps the focus in the text when the writer presses Tab, for example to indent a line. Lists handle Tab first. After
 * Escape it moves the focus. In a dialog, which Escape would close, the second Tab does so.
 */
export const TabKey = pluginExtension(
  'tabKey',
  (editor) => {
    let isLeaving = false;
    return {
      props: {
        handleDOMEvents: {
          keydown({ dom }, { key, target }) {
            const leaves = key === 'Tab' && (isLeaving || target !== dom);
            // Shift is ignored, because Shift+Tab after Escape must leave the text as well.
            if (key !== 'Shift') isLeaving = key === 'Escape';
            return leaves;
          },
        },
        handleKeyDown({ dom }, event) {
          const isKept = isTab(event);
          if (isKept) isLeaving = dom.closest('[role=dialog]') !== null;
          return isKept;
        },
      },
      view({ dom }) {
        // The editor library passes on no keys that are pressed on a control in the text.
        const onKey = (event: KeyboardEvent) => {
          if (isTab(event) && !event.defaultPrevented && editor.isEditable) moveFocus(editor, event);
        };
        dom.addEventListener('keydown', onKey);
        return { destroy: () => dom.removeEventListener('keydown', onKey) };
      },
    };
  },
  { priority: 1 },
);

/**
 * Moves the focus through the controls of the blocks in a text. The text has its place among them where the caret is. For the
 * browser it comes before all of them, so Tab would lead from each beat to the controls of the first one.
 */
function moveFocus({ view, commands }: Editor, event: KeyboardEvent) {
  const { dom } = view;
  const caret = new Range();
  const { node, offset } = view.domAtPos(view.state.selection.head);
  caret.setStart(node, offset);
  const controls = [
    ...dom.querySelectorAll<HTMLElement>(':is(button, input, textarea, [tabindex]):not(:disabled)'),
  ].filter((control) => control.tabIndex >= 0 && control.checkVisibility());
  const above = controls.filter((control) => caret.comparePoint(control, 0) < 0);
  const stops = [...above, dom, ...controls.slice(above.length)];
  const next = stops[stops.indexOf(event.target as HTMLElement) + (event.shiftKey ? -1 : 1)];
  if (next) event.preventDefault();
  // The browser leaves the text from the end of its own order.
  const target = next ?? (event.shiftKey ? dom : controls.at(-1));
  if (target !== dom) return target?.focus();
  view.focus();
  if (next) commands.scrollIntoView();
}
