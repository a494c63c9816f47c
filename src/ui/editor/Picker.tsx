import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import ClickAwayListener from '@mui/material/ClickAwayListener';
import Divider from '@mui/material/Divider';
import ListItemIcon from '@mui/material/ListItemIcon';
import MenuItem from '@mui/material/MenuItem';
import MenuList from '@mui/material/MenuList';
import Paper from '@mui/material/Paper';
import Popper, { type PopperProps } from '@mui/material/Popper';
import ToggleButton from '@mui/material/ToggleButton';
import type { ChainedCommands, Editor } from '@tiptap/core';
import { type ReactNode, useRef, useState } from 'react';
import { Tooltip } from '../kit/look/Tooltip';
import { useWindowListeners } from '../kit/window-events';
import { skipIfUnchanged } from './transactions';

export type PickerRow =
  | { id: string; type: 'divider' }
  | {
      id: string;
      type?: undefined;
      label: string;
      icon?: ReactNode;
      isSelected?: boolean;
      isDisabled?: boolean;
      /** The command of this row. The editor has the focus again when it runs. */
      apply?: (chain: ChainedCommands) => ChainedCommands;
    };

interface PickerProps {
  editor: Editor | null;
  value: string;
  label: string;
  caption: ReactNode;
  isSelected: boolean;
  disabled?: boolean;
  /** The tooltip; the label by default. */
  hint?: string;
  placement?: PopperProps['placement'];
  rows: PickerRow[];
}

/** A toolbar button that shows a state of the text and opens a small menu to change it. */
export function Picker({
  editor,
  value,
  label,
  caption,
  isSelected,
  disabled = !editor,
  hint = label,
  placement = 'bottom-start',
  rows,
}: PickerProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [opened, setOpened] = useState<'by mouse' | 'by keyboard' | null>(null);
  const isOpen = !!opened && !disabled;
  const close = () => setOpened(null);
  const onKeyDown = ({ key }: KeyboardEvent) => {
    // The text has kept the focus. Its caret would move instead, and the selection would be gone.
    if (opened === 'by mouse' && (key === 'ArrowDown' || key === 'ArrowUp')) {
      setOpened('by keyboard');
      return true;
    }
    if (key !== 'Escape' && key !== 'Tab') return false;
    close();
    return true;
  };
  useWindowListeners({ keydown: onKeyDown }, { isOn: isOpen, capture: true });
  return (
    <ClickAwayListener onClickAway={close}>
      <span>
        {/* The tooltip is only around the button. Around the menu, it would stay when the menu closes under the
            mouse. */}
        <Tooltip title={isOpen ? '' : hint} disableInteractive>
          <span>
            <ToggleButton
              ref={button}
              size="small"
              value={value}
              aria-label={label}
              aria-haspopup="menu"
              aria-expanded={isOpen}
              selected={isSelected}
              disabled={disabled}
              // A click made by a key has the detail 0.
              onClick={({ detail }) => setOpened(isOpen ? null : detail ? 'by mouse' : 'by keyboard')}
            >
              {caption}
              <ArrowDropDown fontSize="small" sx={{ mx: -0.5 }} />
            </ToggleButton>
          </span>
        </Tooltip>
        <Popper
          open={isOpen}
          role="presentation"
          anchorEl={button.current}
          placement={placement}
          data-editor-tools
          sx={{ zIndex: ({ zIndex }) => zIndex.modal + 1 }}
        >
          <Paper elevation={8} sx={{ my: 0.5 }}>
            <MenuList dense autoFocusItem={opened === 'by keyboard'}>
              {rows.map((row) =>
                row.type === 'divider' ? (
                  <Divider key={row.id} />
                ) : (
                  <MenuItem
                    key={row.id}
                    selected={row.isSelected}
                    disabled={row.isDisabled}
                    onClick={() => {
                      if (editor && row.apply)
                        row.apply(editor.chain().focus().beginParagraph()).command(skipIfUnchanged).run();
                      close();
                    }}
                  >
                    {row.icon && <ListItemIcon>{row.icon}</ListItemIcon>}
                    {row.label}
                  </MenuItem>
                ),
              )}
            </MenuList>
          </Paper>
        </Popper>
      </span>
    </ClickAwayListener>
  );
}
