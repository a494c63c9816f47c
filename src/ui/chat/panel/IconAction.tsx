import { IconButton, Tooltip } from '@mui/material';
import type { ReactNode } from 'react';

interface IconActionProps {
  tooltip: string;
  /** A longer text for screen readers. By default the tooltip. */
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
        // A double click counts only once.
        onClick={({ detail }) => detail < 2 && onClick()}
        {...button}
      >
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
