/*
 * Shows an icon button that opens a popover with an optional header and a list of options. The
 * caller describes the options as data, and useMenu ties together the button, the open state and
 * the running of the chosen action.
 */
import MoreVert from '@mui/icons-material/MoreVert';
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import IconButton from '@mui/material/IconButton';
import ListItemIcon from '@mui/material/ListItemIcon';
import ListItemText from '@mui/material/ListItemText';
import MenuItem from '@mui/material/MenuItem';
import MenuList from '@mui/material/MenuList';
import Popover from '@mui/material/Popover';
import type { ReactNode } from 'react';
import { useMenu } from '../kit/lists/menu';

/**
 * The type tells the two kinds apart: an entry without it must have a label and an action. The id
 * becomes the React key, so it has to be unique within a list.
 */
export type BlockOption =
  | { id: string; type: 'divider' }
  | { id: string; type?: undefined; label: string; icon?: ReactNode; color?: string; action: () => void };

interface BlockOptionsMenuProps {
  label: string;
  items: BlockOption[];
  /**
   * Stands outside the MenuList, so a control in it is not one of the menu's items and using it
   * does not go through menu.choose.
   */
  header?: ReactNode;
}

export function BlockOptionsMenu({ label, items, header }: BlockOptionsMenuProps) {
  const menu = useMenu();
  return (
    <>
      <IconButton size="small" aria-label={label} {...menu.button}>
        <MoreVert fontSize="small" />
      </IconButton>
      <Popover {...menu.props} anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}>
        {header && <Box sx={{ px: 2, pt: 1.5 }}>{header}</Box>}
        <MenuList autoFocusItem>
          {items.map((item) =>
            item.type === 'divider' ? (
              <Divider key={item.id} sx={{ my: 0.5 }} />
            ) : (
              <MenuItem key={item.id} dense onClick={menu.choose(item.action)}>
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
