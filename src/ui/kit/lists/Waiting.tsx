import { Box, CircularProgress } from '@mui/material';

/** In the place of what is being read. */
export const Waiting = () => (
  <Box sx={{ display: 'flex', justifyContent: 'center', p: 4 }}>
    <CircularProgress />
  </Box>
);
