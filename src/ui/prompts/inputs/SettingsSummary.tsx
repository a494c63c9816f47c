import { Box, Chip, Stack, Typography } from '@mui/material';

interface SettingsSummaryProps {
  title: string;
  chips: readonly string[];
  /** Further chips, such as the options of the input. */
  details: readonly string[];
  /** The settings with a text of their own, by their labels. */
  texts: Readonly<Record<string, string | undefined>>;
}

/** The settings of an input that cannot be changed. */
export const SettingsSummary = ({ title, chips, details, texts }: SettingsSummaryProps) => (
  <Stack sx={{ gap: 1 }}>
    <Typography variant="subtitle2">{title}</Typography>
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
      {chips.map((label) => (
        <Chip key={label} size="small" label={label} />
      ))}
      {details.map((label, index) => (
        <Chip key={index} size="small" variant="outlined" label={label} />
      ))}
    </Box>
    {Object.entries(texts).map(
      ([label, text]) => text && <Typography key={label} variant="body2">{`${label}: ${text}`}</Typography>,
    )}
  </Stack>
);
