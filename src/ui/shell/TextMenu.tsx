import { Divider, ListItemText, Menu, MenuItem, Typography } from '@mui/material';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import type { EditCommand } from '#shared/records/windows';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { afterKeys } from '../kit/keys/key-queue';
import { isMacPlatform } from '../kit/platform';
import { useWindowListeners } from '../kit/window-events';

const items: { command: EditCommand; keys: string; needsSelection?: boolean }[] = [
  { command: 'cut', keys: 'X', needsSelection: true },
  { command: 'copy', keys: 'C', needsSelection: true },
  { command: 'paste', keys: 'V' },
  { command: 'pasteAndMatchStyle', keys: 'Shift+V' },
  { command: 'selectAll', keys: 'A' },
];

interface Place {
  top: number;
  left: number;
  isField: boolean;
  isRich: boolean;
  hasSelection: boolean;
}

/** The context menu of texts. */
export function TextMenu() {
  const translate = useTexts();
  const [place, setPlace] = useState<Place | null>(null);
  useWindowListeners({
    // The right click has moved the caret. The editor needs two frames to notice, before the menu takes the focus.
    contextmenu: (event) =>
      requestAnimationFrame(() => requestAnimationFrame(() => setPlace(placeOf(event)))),
  });
  const close = () => setPlace(null);
  const choose = (command: EditCommand) => {
    // Closing the menu returns the focus to the text. Letters that are typed at once wait for the command.
    flushSync(close);
    afterKeys(() => bridge.windowControls.edit(command));
  };
  const isOffered = ({ command }: (typeof items)[number]) => {
    if (command === 'pasteAndMatchStyle') return place?.isRich;
    return place?.isField || command === 'copy';
  };
  return (
    <Menu
      open={place !== null}
      onClose={close}
      onContextMenu={close}
      anchorReference="anchorPosition"
      anchorPosition={place ?? undefined}
      transitionDuration={0}
      slotProps={{ list: { dense: true }, paper: { sx: { minWidth: 220 } } }}
    >
      {items.filter(isOffered).flatMap(({ command, keys, needsSelection }) => [
        command === 'selectAll' && <Divider key="divider" />,
        <MenuItem
          key={command}
          disabled={needsSelection && !place?.hasSelection}
          onClick={() => choose(command)}
        >
          <ListItemText primary={translate(`system.textMenu.${command}`)} />
          <Typography variant="caption" color="text.secondary" sx={{ ml: 3 }}>
            {`${isMacPlatform() ? '⌘' : 'Ctrl+'}${keys}`}
          </Typography>
        </MenuItem>,
      ])}
    </Menu>
  );
}

const fields = 'textarea, [contenteditable="true"], input:not([type=checkbox], [type=radio], [type=file])';

/** The place for the menu, or null if the click was neither in a field nor on selected text. */
function placeOf({ target, clientX: left, clientY: top }: MouseEvent): Place | null {
  const field = target instanceof Element ? target.closest(fields) : null;
  const hasSelection =
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
      ? field.selectionStart !== field.selectionEnd
      : getSelection()?.isCollapsed === false;
  if (!field && !hasSelection) return null;
  const isRich = field?.matches('[contenteditable]') ?? false;
  return { top, left, isField: field !== null, isRich, hasSelection };
}
