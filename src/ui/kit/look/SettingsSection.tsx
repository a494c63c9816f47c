/*
 * Lays out one block of settings: a heading with the look of an h6 but the rank of an `h2`, a
 * description, then the children.
 */
import { Box, Typography } from '@mui/material';
import type { ReactNode } from 'react';

export const SettingsSection = (props: { title: string; description: string; children: ReactNode }) => (
  <Box component="section" sx={{ mb: 5 }}>
    <Typography variant="h6" component="h2">
      {props.title}
    </Typography>
    <Typography variant="body2" color="text.secondary" sx={{ mb: 2 }}>
      {props.description}
    </Typography>
    {props.children}
  </Box>
);
