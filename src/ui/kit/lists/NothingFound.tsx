/*
 * Shows a message once a search has ended without results.
 */
import { Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';

interface NothingFoundProps {
  search: string;
  found: readonly unknown[] | undefined;
}

export function NothingFound({ search, found }: NothingFoundProps) {
  const translate = useTexts();
  // While `found` is undefined, its length is not 0 either, so nothing appears yet.
  if (!search.trim() || found?.length !== 0) return null;
  return (
    <Typography role="status" variant="body2" color="text.secondary" sx={{ p: 2, textAlign: 'center' }}>
      {translate('search.nothingFound')}
    </Typography>
  );
}
