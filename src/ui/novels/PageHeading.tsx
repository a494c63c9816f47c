/*
 * Shows the title of a page as its main heading, with a line of secondary text below it.
 */
import { Box, Typography } from '@mui/material';

export function PageHeading({ title, description }: { title: string; description: string }) {
  return (
    <Box sx={{ pt: 4, pb: 4 }}>
      <Typography variant="h4" component="h1" sx={{ fontWeight: 600, letterSpacing: '-0.01em' }}>
        {title}
      </Typography>
      <Typography color="text.secondary" sx={{ mt: 0.5 }}>
        {description}
      </Typography>
    </Box>
  );
}
