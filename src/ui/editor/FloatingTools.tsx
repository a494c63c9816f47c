import Popper, { type PopperProps } from '@mui/material/Popper';
import { type Editor, posToDOMRect } from '@tiptap/core';
import { AllSelection, TextSelection } from '@tiptap/pm/state';
import { useMemo, useRef, useState } from 'react';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { useWindowListeners } from '../kit/window-events';
import { SelectionBubbleMenu, type SelectionBubbleMenuProps } from './SelectionBubbleMenu';
import { leaveToolbar, useToolbarKey } from './toolbar-key';
import { isQuietSelection, useEditorEvent, useEditorTransactionListener } from './transactions';

/** Whether the writer is in this editor or in one of the tools that float around it. */
export function useFocusWithin(editor: Editor): boolean {
  const [hasFocusWithin, setFocusWithin] = useState(false);
  useEditorEvent(editor, 'focus', () => setFocusWithin(true));
  const leave = ({ target, defaultPrevented }: Event) => {
    // A prevented mouse press leaves the focus in the text. A text that leaves the page may pass the focus on after its
    // editor has ended.
    if (defaultPrevented || editor.isDestroyed) return;
    const isTool = target instanceof Element && !!target.closest('[data-editor-tools], [role="tooltip"]');
    if (!isTool && !editor.view.dom.contains(target as Node)) setFocusWithin(false);
  };
  useWindowListeners({ focusin: leave, mousedown: leave }, { isOn: hasFocusWithin });
  return hasFocusWithin;
}

/** Keeps the toolbar below the bars of the page. It covers the selection if that is longer than the window. */
function placeInWindow(): PopperProps['popperOptions'] {
  const padding = { top: heightOfBars() };
  return {
    strategy: 'fixed',
    modifiers: [
      { name: 'offset', options: { offset: [0, 8] } },
      { name: 'flip', options: { padding } },
      { name: 'preventOverflow', options: { altAxis: true, padding } },
    ],
  };
}

/** Shows the toolbar over selected text, once the mouse that selects is released. */
export function BubbleMenu({ editor, ...menu }: SelectionBubbleMenuProps) {
  const [hasText, setHasText] = useState(() => hasSelectedText(editor));
  const [isSelecting, setSelecting] = useState(false);
  useEditorTransactionListener(editor, ({ transaction }) => {
    const { selectionSet, docChanged } = transaction;
    if (!selectionSet && !docChanged) return;
    const isSelected = hasSelectedText(editor);
    // A selection that the program has made stays without a toolbar when others change the text around it.
    setHasText((isShown) => isSelected && (isShown || selectionSet));
  });
  const endSelecting = () => setSelecting(false);
  useWindowListeners({
    mousedown: ({ target }) => setSelecting(editor.view.dom.contains(target as Node)),
    mouseup: endSelecting,
    // A press on selected text can begin a drag or open a menu. The browser then sends no `mouseup`.
    drop: endSelecting,
    dragend: endSelecting,
    contextmenu: endSelecting,
  });
  return hasText && !isSelecting ? <OpenBubbleMenu editor={editor} {...menu} /> : null;
}

const hasSelectedText = ({ state: { doc, selection }, isEditable }: Editor): boolean =>
  isEditable &&
  !selection.empty &&
  !isQuietSelection(selection) &&
  (selection instanceof TextSelection || selection instanceof AllSelection) &&
  !!doc.textBetween(selection.from, selection.to);

function OpenBubbleMenu({ editor, ...menu }: SelectionBubbleMenuProps) {
  const toolbar = useRef<HTMLDivElement>(null);
  const popper = useRef<{ update: () => Promise<unknown> }>(null);
  const anchor = useMemo(
    () => ({
      contextElement: editor.view.dom,
      getBoundingClientRect: () => {
        const { from, to } = editor.state.selection;
        return posToDOMRect(editor.view, from, to);
      },
    }),
    [editor],
  );
  const [popperOptions] = useState(placeInWindow);
  useEditorTransactionListener(editor, () => void popper.current?.update());
  useToolbarKey(editor, toolbar);
  return (
    <Popper
      open
      role="presentation"
      ref={toolbar}
      popperRef={popper as PopperProps['popperRef']}
      anchorEl={anchor}
      placement="top-start"
      popperOptions={popperOptions}
      data-editor-tools
      sx={{ zIndex: 2000 }}
      onKeyDown={leaveToolbar}
    >
      <SelectionBubbleMenu editor={editor} {...menu} />
    </Popper>
  );
}
