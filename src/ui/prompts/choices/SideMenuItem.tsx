import ChevronRight from '@mui/icons-material/ChevronRight';
import { ListItemText, MenuList } from '@mui/material';
import { NestedMenuItem } from 'mui-nested-menu';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react';

interface SideMenuItemProps {
  label: string;
  detail?: string;
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
  /** Opens the side menu when the pointer enters the entry. */
  opensOnHover?: boolean;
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

/** An entry that opens a menu beside it. The parent menu keeps which one is open. */
export function SideMenuItem(props: SideMenuItemProps) {
  const { label, detail, isOpen, setOpen, opensOnHover, disabled = false, autoFocus, tabIndex } = props;
  const entry = useRef<HTMLElement>(null);
  const [isOpenedByKey, setOpenedByKey] = useState(false);
  const [side, setSide] = useState<'left' | 'right'>('right');
  useEffect(() => {
    if (autoFocus) entry.current?.focus();
  }, [autoFocus]);

  const open = ({ byKey }: { byKey: boolean }) => {
    setOpenedByKey(byKey);
    setSide(sideWithRoom(entry.current!));
    setOpen(true);
  };
  /** React also sends the entry the events of its side menu, though that is elsewhere in the DOM. They are ignored. */
  const isOnEntry = ({ target }: { target: EventTarget }) => entry.current?.contains(target as Node) ?? false;

  function onEntryKey(event: KeyboardEvent) {
    if (!isOnEntry(event) || disabled) return;
    const opens = ['ArrowRight', 'Enter', ' '].includes(event.key);
    const closes = event.key === 'Escape' && isOpen;
    if (!opens && !closes) return;
    event.preventDefault();
    event.stopPropagation();
    if (opens) open({ byKey: true });
    else setOpen(false);
  }
  function onMenuKey(event: KeyboardEvent) {
    // Tab closes the parent menus too, so they must get this event.
    if (event.key === 'Tab') return;
    event.stopPropagation();
    if (event.key !== 'ArrowLeft' && event.key !== 'Escape') return;
    entry.current?.focus();
    setOpen(false);
  }
  function onClick(event: MouseEvent) {
    if (!isOnEntry(event) || disabled) return;
    if (isOpen && !opensOnHover) setOpen(false);
    else open({ byKey: false });
  }

  return (
    <NestedMenuItem
      parentMenuOpen
      disabled={disabled}
      tabIndex={tabIndex}
      role="none"
      rightIcon={<ChevronRight fontSize="small" sx={{ alignSelf: 'center', color: 'text.secondary' }} />}
      renderLabel={() => (
        <ListItemText
          inset={props.inset}
          primary={label}
          secondary={detail}
          slotProps={lines}
          sx={{ pr: 1 }}
        />
      )}
      sx={{ px: 2 }}
      ContainerProps={{
        ref: entry,
        role: 'menuitem',
        'aria-label': detail ? `${label}: ${detail}` : label,
        'aria-haspopup': 'menu',
        'aria-expanded': isOpen,
        'aria-disabled': disabled,
        style: { outlineOffset: -2 },
        onClick,
        onKeyDownCapture: onEntryKey,
        ...(opensOnHover &&
          !disabled && {
            // The browser also sends `mouseenter` when a side menu closes that has covered the entry.
            onMouseMove(event: MouseEvent) {
              if (isOpen || !isOnEntry(event)) return;
              entry.current?.focus();
              open({ byKey: false });
            },
            onMouseLeave: () => setOpen(false),
          }),
      }}
      MenuProps={{
        open: isOpen,
        anchorOrigin: { vertical: 'top', horizontal: side },
        transformOrigin: { vertical: 'top', horizontal: side === 'left' ? 'right' : 'left' },
        onClose: () => setOpen(false),
        disableRestoreFocus: true,
        transitionDuration: 0,
        variant: 'menu',
        slotProps: {
          list: { role: 'none', disablePadding: true },
          paper: { sx: { minWidth: 260, maxWidth: MAX_WIDTH } },
        },
      }}
    >
      <MenuList
        dense
        autoFocusItem={isOpenedByKey}
        aria-label={label}
        onKeyDown={onMenuKey}
        sx={{ height: props.height }}
      >
        {props.children}
      </MenuList>
    </NestedMenuItem>
  );
}

const lines = { primary: { variant: 'body2' }, secondary: { variant: 'caption', noWrap: true } } as const;
