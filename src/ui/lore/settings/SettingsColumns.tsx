import { Box } from '@mui/material';
import type { ReactNode } from 'react';

/** A list in the left third, and the chosen item beside it. */
export const SettingsColumns = ({ list, children }: { list: ReactNode; children: ReactNode }) => (
  <>
    <Box
      sx={{ flex: '1 1 33%', minWidth: 220, p: 2, overflowY: 'auto', borderRight: 1, borderColor: 'divider' }}
    >
      {list}
    </Box>
    {/* The details of one item are longer than those of another. Their fields keep their width. */}
    <Box sx={{ flex: '2 1 67%', minWidth: 0, p: 3, overflowY: 'auto', scrollbarGutter: 'stable' }}>
      {children}
    </Box>
  </>
);
