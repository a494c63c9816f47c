import { Box, Typography } from '@mui/material';

interface NothingHereProps {
  title: string;
  /** Each text is a paragraph. */
  texts: string[];
}

/** The message in place of an empty list, or of an item while none is chosen. */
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
