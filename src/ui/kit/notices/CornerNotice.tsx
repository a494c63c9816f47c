import { Box, LinearProgress, Paper, Snackbar, Typography } from '@mui/material';
import type { ReactNode } from 'react';

interface CornerNoticeProps {
  isOpen: boolean;
  onClose: () => void;
  message: string;
  children: ReactNode;
}

/** A message in the bottom right corner. It has no time limit; Escape or a click elsewhere calls `onClose`. */
export const CornerNotice = ({ isOpen, onClose, message, children }: CornerNoticeProps) => (
  <Snackbar open={isOpen} onClose={onClose} anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}>
    <Paper elevation={6} role="status" sx={{ p: 2, maxWidth: 480 }}>
      <Typography sx={{ mb: 1.5 }}>{message}</Typography>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>{children}</Box>
    </Paper>
  </Snackbar>
);

interface ProgressNoticeProps {
  title: string;
  /** Left out while the progress is unknown. */
  percent?: number;
  text: string;
  children?: ReactNode;
}

/** The progress of a task that continues while the writer changes pages. */
export const ProgressNotice = ({ title, percent, text, children }: ProgressNoticeProps) => (
  <Paper
    data-notice
    elevation={6}
    sx={{
      position: 'fixed',
      right: 16,
      bottom: 16,
      minWidth: 320,
      maxWidth: 480,
      p: 2,
      zIndex: (theme) => theme.zIndex.modal - 1,
    }}
  >
    <Typography role="status" sx={{ mb: 1.5 }}>
      {title}
    </Typography>
    <LinearProgress
      variant={percent === undefined ? 'indeterminate' : 'determinate'}
      value={percent}
      aria-label={title}
    />
    <Typography variant="body2" color="text.secondary" sx={{ mt: 1 }}>
      {text}
    </Typography>
    {children && <Box sx={{ display: 'flex', justifyContent: 'flex-end', mt: 1 }}>{children}</Box>}
  </Paper>
);
