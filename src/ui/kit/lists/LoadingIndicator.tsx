/*
 * Centres a spinner in a padded box and keeps no state.
 */
import { Box, CircularProgress } from '@mui/material';

export const LoadingIndicator = () => (
  <Box sx={{ display: 'flex', justifyContent: 'center', p: 4 }}>
    <CircularProgress />
  </Box>
);
