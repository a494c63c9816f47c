import ChevronRight from '@mui/icons-material/ChevronRight';
import { ListItemText, Menu, MenuItem } from '@mui/material';
import { type FocusEvent, type KeyboardEvent, type ReactNode, useState } from 'react';
import type { SideMenus } from './side-menus';

interface SideMenuItemProps {
  sideMenus: SideMenus;
  label: string;
  detail?: ReactNode;
  /** Opens the side menu when the pointer enters the entry. */
  opensOnHover?: boolean;
  onOpen?: () => void;
  /** Indents the label, for menus in which other entries have a check mark. */
  inset?: boolean;
  disabled?: boolean;
  /**
   * The height of the side menu in pixels. It is fixed for a searched list, so that the menu stays under the pointer.
   */
  height?: number;
  /** Set by the menu on the entry that gets the focus first. */
  autoFocus?: boolean;
  tabIndex?: number;
  children: ReactNode;
}

/** The largest width of a side menu in pixels. */
const MAX_WIDTH = 420;

/** The side of an entry that has room for its menu. On the other one, the menu would be moved over the entry. */
function sideWithRoom(entry: HTMLElement): 'left' | 'right' {
  const { left, right } = entry.getBoundingClientRect();
  const roomOnRight = window.innerWidth - right;
  return roomOnRight < MAX_WIDTH && left > roomOnRight ? 'left' : 'right';
}

/** An entry that opens a menu beside it. */
export function SideMenuItem({
  sideMenus,
  label,
  detail,
  opensOnHover = false,
  onOpen,
  ...props
}: SideMenuItemProps) {
  const [entry, setEntry] = useState<HTMLElement | null>(null);
  const [isOpenedByKey, setOpenedByKey] = useState(false);
  const isOpen = entry !== null && sideMenus.openEntry === entry;
  const side = isOpen ? sideWithRoom(entry) : 'right';

  function open({ byKey }: { byKey: boolean }) {
    setOpenedByKey(byKey);
    if (isOpen) return;
    onOpen?.();
    entry!.focus();
    sideMenus.show(entry);
  }
  function onEntryKey(event: KeyboardEvent) {
    const { key } = event;
    if (key === 'ArrowRight') open({ byKey: true });
    if (key === 'Escape' && isOpen) sideMenus.close();
    // A click has left the focus on the entry. The parent menu would move it to the next one.
    if (isOpen && !opensOnHover && (key === 'ArrowDown' || key === 'ArrowUp')) {
      event.stopPropagation();
      event.preventDefault();
      open({ byKey: true });
    }
  }
  function onMenuKey(event: KeyboardEvent) {
    // Tab closes the parent menus too, so they must get this event.
    if (event.key === 'Tab') return;
    event.stopPropagation();
    if (event.key === 'ArrowLeft' || event.key === 'Escape') sideMenus.close();
  }
  /** Another entry that gets the focus closes the side menu, which would otherwise keep Escape from the parent menu. */
  function onBlur({ relatedTarget }: FocusEvent) {
    if (isOpen && entry.parentElement!.contains(relatedTarget)) sideMenus.show(null);
  }
  const leave = () => sideMenus.soon(sideMenus.close);
  return (
    <>
      <MenuItem
        {...{ autoFocus: props.autoFocus, tabIndex: props.tabIndex, disabled: props.disabled }}
        ref={setEntry}
        aria-label={typeof detail === 'string' ? `${label}: ${detail}` : label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // The focus stays in the open side menu, so that its search gets the next letters.
        onMouseDown={(event) => isOpen && event.preventDefault()}
        onClick={(event) => {
          // Enter and the space bar are reported as clicks whose number is 0.
          const byKey = event.detail === 0;
          if (isOpen && !byKey && !opensOnHover) sideMenus.close();
          // The pointer has already opened a menu that opens on hover, so a click there leads into it.
          else open({ byKey: byKey || opensOnHover });
        }}
        onKeyDown={onEntryKey}
        onBlur={onBlur}
        {...(opensOnHover && {
          // The browser also sends `mouseenter` when a side menu closes that has covered the entry.
          onMouseMove: () => (isOpen ? sideMenus.stay() : sideMenus.soon(() => open({ byKey: false }))),
          onMouseLeave: leave,
        })}
      >
        <ListItemText inset={props.inset} primary={label} secondary={detail} slotProps={lines} />
        <ChevronRight fontSize="small" sx={{ ml: 1, mr: -0.5, color: 'text.secondary' }} />
      </MenuItem>
      <Menu
        open={isOpen}
        anchorEl={entry}
        anchorOrigin={{ vertical: 'top', horizontal: side }}
        transformOrigin={{ vertical: 'top', horizontal: side === 'left' ? 'right' : 'left' }}
        variant="menu"
        transitionDuration={0}
        autoFocus={isOpenedByKey}
        // The parent menu stays in use. Its entries get the pointer, and one of them may have the focus.
        hideBackdrop
        disableAutoFocus
        disableEnforceFocus
        disableRestoreFocus
        onBlur={onBlur}
        sx={{ pointerEvents: 'none' }}
        slotProps={{
          list: { dense: true, 'aria-label': label, onKeyDown: onMenuKey, sx: { height: props.height } },
          paper: {
            sx: { minWidth: 260, maxWidth: MAX_WIDTH, pointerEvents: 'auto' },
            ...(opensOnHover && { onMouseEnter: sideMenus.stay, onMouseLeave: leave }),
          },
        }}
      >
        {props.children}
      </Menu>
    </>
  );
}

const lines = { primary: { variant: 'body2' }, secondary: { variant: 'caption', noWrap: true } } as const;
