import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import ListItemIcon from '@mui/material/ListItemIcon';
import ListItemText from '@mui/material/ListItemText';
import MenuItem from '@mui/material/MenuItem';
import MenuList from '@mui/material/MenuList';
import Popover from '@mui/material/Popover';
import { cloneElement, type MouseEvent, type ReactElement, type ReactNode, useState } from 'react';
import { flushSync } from 'react-dom';

export type BlockOption =
  | { id: string; type: 'divider' }
  | { id: string; type?: undefined; label: string; icon?: ReactNode; color?: string; action: () => void };

interface BlockOptionsMenuProps {
  /** The button that opens the menu. */
  trigger: ReactElement<{ onClick?: (event: MouseEvent<HTMLElement>) => void }>;
  items: BlockOption[];
  header?: ReactNode;
}

export function BlockOptionsMenu({ trigger, items, header }: BlockOptionsMenuProps) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const open = (event: MouseEvent<HTMLElement>) => {
    event.stopPropagation();
    setAnchor(event.currentTarget);
  };
  const close = () => setAnchor(null);
  return (
    <>
      {cloneElement(trigger, { onClick: open })}
      <Popover
        anchorEl={anchor}
        open={!!anchor}
        onClose={close}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      >
        {header && (
          <Box onClick={(event) => event.stopPropagation()} sx={{ px: 2, pt: 1.5 }}>
            {header}
          </Box>
        )}
        <MenuList autoFocusItem>
          {items.map((item) =>
            item.type === 'divider' ? (
              <Divider key={item.id} sx={{ my: 0.5 }} />
            ) : (
              <MenuItem
                key={item.id}
                dense
                onClick={() => {
                  // The menu closes first. An open menu would take the focus back after the action has moved it.
                  flushSync(close);
                  item.action();
                }}
              >
                {item.icon && <ListItemIcon>{item.icon}</ListItemIcon>}
                <ListItemText sx={{ color: item.color }}>{item.label}</ListItemText>
              </MenuItem>
            ),
          )}
        </MenuList>
      </Popover>
    </>
  );
}
