/*
 * Shows a titled popover whose top right corner meets the bottom right corner of its anchor. The
 * caller controls opening and closing through the props passed on.
 */
import { Popover, type PopoverProps, Typography } from '@mui/material';
import { useId } from 'react';

interface ToolPopoverProps extends Pick<PopoverProps, 'anchorEl' | 'open' | 'onClose' | 'children'> {
  title: string;
  width: number | object;
}

/** The settings below a button of a toolbar. */
export function ToolPopover({ title, width, children, ...popover }: ToolPopoverProps) {
  // Links the paper, which has the dialog role, to its heading, so that screen readers announce
  // the title as its name.
  const titleId = useId();
  const sx = { width, maxWidth: '90vw', p: 2.5, mt: 1, borderRadius: 3 };
  return (
    <Popover
      {...popover}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
      transformOrigin={{ vertical: 'top', horizontal: 'right' }}
      slotProps={{ paper: { role: 'dialog', 'aria-labelledby': titleId, sx } }}
    >
      <Typography id={titleId} variant="h6" component="h2">
        {title}
      </Typography>
      {children}
    </Popover>
  );
}
