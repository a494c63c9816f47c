import { IconButton, Tooltip } from '@mui/material';
import type { ReactNode } from 'react';

interface IconActionProps {
  tooltip: string;
  /** Says more than the tooltip to who does not see what it is about. */
  label?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  onFocus?: () => void;
  onClick: () => void;
  children: ReactNode;
}

export const IconAction = ({ tooltip, label = tooltip, onClick, children, ...button }: IconActionProps) => (
  <Tooltip title={tooltip}>
    <span>
      <IconButton
        size="small"
        aria-label={label}
        // Who clicks twice wants it once.
        onClick={({ detail }) => detail < 2 && onClick()}
        {...button}
      >
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
