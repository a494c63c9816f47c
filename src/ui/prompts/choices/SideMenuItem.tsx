import ChevronRight from '@mui/icons-material/ChevronRight';
import { ListItemText, MenuList } from '@mui/material';
import { NestedMenuItem } from 'mui-nested-menu';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react';

interface SideMenuItemProps {
  label: string;
  /** A second line. */
  detail?: string;
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
  /** Opens as soon as the pointer comes to it. */
  opensByItself?: boolean;
  /** Stands among entries that can have a check mark. */
  inset?: boolean;
  disabled?: boolean;
  /** Of the side menu, in pixels: it stays under the pointer however much of it a search leaves. */
  height?: number;
  /** Given by the menu to the entry where the keys begin. */
  autoFocus?: boolean;
  tabIndex?: number;
  children: ReactNode;
}

/** An entry of a menu that has a menu of its own beside it. The menu around it knows which one is open. */
export function SideMenuItem(props: SideMenuItemProps) {
  const { label, detail, isOpen, setOpen, opensByItself, disabled = false, autoFocus, tabIndex } = props;
  const entry = useRef<HTMLElement>(null);
  const [isKeyed, setKeyed] = useState(false);
  useEffect(() => {
    if (autoFocus) entry.current?.focus();
  }, [autoFocus]);

  const open = (byKey: boolean) => {
    setKeyed(byKey);
    setOpen(true);
  };
  /** React tells the entry also what happens in its side menu, which stands elsewhere in the page. */
  const isOwn = ({ target }: { target: EventTarget }) => entry.current?.contains(target as Node) ?? false;

  function onEntryKey(event: KeyboardEvent) {
    if (!isOwn(event) || disabled) return;
    const opens = ['ArrowRight', 'Enter', ' '].includes(event.key);
    if (!opens && !(event.key === 'Escape' && isOpen)) return;
    event.preventDefault();
    event.stopPropagation();
    if (opens) open(true);
    else setOpen(false);
  }
  function onMenuKey(event: KeyboardEvent) {
    // The menus around it close with it.
    if (event.key === 'Tab') return;
    event.stopPropagation();
    if (event.key !== 'ArrowLeft' && event.key !== 'Escape') return;
    entry.current?.focus();
    setOpen(false);
  }
  function onClick(event: MouseEvent) {
    if (!isOwn(event) || disabled) return;
    if (isOpen && !opensByItself) setOpen(false);
    else open(false);
  }

  return (
    <NestedMenuItem
      parentMenuOpen
      disabled={disabled}
      tabIndex={tabIndex}
      role="none"
      rightIcon={<ChevronRight fontSize="small" sx={{ alignSelf: 'center', color: 'text.secondary' }} />}
      renderLabel={() => (
        <ListItemText inset={props.inset} primary={label} secondary={detail} slotProps={lines} />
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
        ...(opensByItself &&
          !disabled && {
            onMouseEnter: () => {
              entry.current?.focus();
              open(false);
            },
            onMouseLeave: () => setOpen(false),
          }),
      }}
      MenuProps={{
        open: isOpen,
        onClose: () => setOpen(false),
        disableRestoreFocus: true,
        transitionDuration: 0,
        variant: 'menu',
        slotProps: {
          list: { role: 'none', disablePadding: true },
          paper: { sx: { minWidth: 260, maxWidth: 420 } },
        },
      }}
    >
      <MenuList
        dense
        autoFocusItem={isKeyed}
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
