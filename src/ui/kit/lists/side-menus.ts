import { useEffect, useRef, useState } from 'react';

/**
 * The time in milliseconds for which a side menu stays open while the pointer is over other entries. The shortest way from
 * an entry to the lower part of its menu leads over them.
 */
const WAY_TO_MENU = 250;

/**
 * The menus beside the entries of a menu, of which one at most is open:
 *
 *     const sideMenus = useSideMenus(menu.props.open);
 *     <Menu {...menu.props}>
 *       <SideMenuItem {...{ sideMenus }} label="Models">…</SideMenuItem>
 *     </Menu>
 */
export function useSideMenus(isParentOpen: boolean) {
  const [openEntry, setOpenEntry] = useState<HTMLElement | null>(null);
  const timer = useRef(0);
  const stay = () => clearTimeout(timer.current);
  const show = (entry: HTMLElement | null) => {
    stay();
    setOpenEntry(entry);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: no side menu stays open when its parent closes
  useEffect(() => () => show(null), [isParentOpen]);
  return {
    openEntry: isParentOpen ? openEntry : null,
    /** Shows the menu of this entry, or with null none. */
    show,
    /** Closes the open menu and returns the focus to its entry. */
    close() {
      openEntry?.focus();
      show(null);
    },
    /** Keeps the open side menu, because the pointer has reached it. */
    stay,
    /** Opens or closes a menu, unless the pointer reaches the open one in time. */
    soon(act: () => void) {
      stay();
      timer.current = window.setTimeout(act, openEntry ? WAY_TO_MENU : 0);
    },
  };
}

export type SideMenus = ReturnType<typeof useSideMenus>;
