/*
 * Shows a small icon button whose label names it for screen readers and also fills the tooltip
 * unless another text is given.
 */
import { IconButton, type IconButtonProps, type SvgIcon } from '@mui/material';
import type { ReactNode } from 'react';
import { Tooltip } from '../kit/look/Tooltip';

interface IconActionProps extends Omit<IconButtonProps, 'onClick'> {
  icon: typeof SvgIcon;
  label: string;
  /** By default the label. */
  tooltip?: ReactNode;
  onClick?: () => void;
}

/**
 * A click made with the keyboard has a `detail` of 0, so it counts. The remaining props are spread
 * last and can override the size.
 */
export const IconAction = ({ icon: Icon, label, tooltip, onClick, ...button }: IconActionProps) => (
  <Tooltip title={tooltip ?? label}>
    <span>
      <IconButton
        size="small"
        aria-label={label}
        // A double click counts only once.
        onClick={({ detail }) => detail < 2 && onClick?.()}
        {...button}
      >
        <Icon fontSize="small" />
      </IconButton>
    </span>
  </Tooltip>
);
