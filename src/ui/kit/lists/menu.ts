import { useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * The state of a menu, with the properties of its button and its own:
 *
 *     const menu = useMenu();
 *     <Button {...menu.button}>Options</Button>
 *     <Menu {...menu.props}>
 *       <MenuItem onClick={menu.choose(archive)}>Archive</MenuItem>
 *     </Menu>
 */
export function useMenu(id?: string) {
  const [anchorEl, setAnchor] = useState<HTMLElement | null>(null);
  const open = anchorEl !== null;
  const close = () => setAnchor(null);
  return {
    close,
    button: {
      'aria-haspopup': 'menu',
      'aria-expanded': open,
      'aria-controls': open ? id : undefined,
      onClick: (event: { currentTarget: HTMLElement }) => setAnchor(event.currentTarget),
    },
    props: { id, open, anchorEl, onClose: close },
    choose: (action: () => unknown) => () => {
      // The menu closes first and returns the focus to its button. The action can then move it.
      flushSync(close);
      action();
    },
  } as const;
}

export type MenuState = ReturnType<typeof useMenu>;
