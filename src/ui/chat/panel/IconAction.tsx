import { IconButton, Tooltip } from '@mui/material';
import type { ReactNode } from 'react';

interface IconActionProps {
  tooltip: string;
  /** Says more than the tooltip to who does not see what it is about. */
  label?: string;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

export const IconAction = ({ tooltip, label = tooltip, disabled, onClick, children }: IconActionProps) => (
  <Tooltip title={tooltip}>
    <span>
      <IconButton size="small" aria-label={label} disabled={disabled} onClick={onClick}>
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
