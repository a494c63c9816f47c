import { Box, Typography } from '@mui/material';
import type { ReactNode } from 'react';

/** A list in the left third, and the chosen item beside it. */
export const SettingsColumns = ({ list, children }: { list: ReactNode; children: ReactNode }) => (
  <>
    <Box
      sx={{ flex: '1 1 33%', minWidth: 220, p: 2, overflowY: 'auto', borderRight: 1, borderColor: 'divider' }}
    >
      {list}
    </Box>
    <Box sx={{ flex: '2 1 67%', minWidth: 0, p: 3, overflowY: 'auto' }}>{children}</Box>
  </>
);

interface NothingHereProps {
  title: string;
  /** Each text is a paragraph. */
  texts: string[];
}

export const NothingHere = ({ title, texts }: NothingHereProps) => (
  <Box sx={{ textAlign: 'center', py: 4 }}>
    <Typography variant="subtitle2" sx={{ mb: 1 }}>
      {title}
    </Typography>
    {texts.map((text) => (
      <Typography key={text} variant="body2" color="text.secondary" sx={{ mb: 1 }}>
        {text}
      </Typography>
    ))}
  </Box>
);
