import { Typography } from '@mui/material';
import { useTranslate } from 'react-admin';

interface NothingFoundProps {
  search: string;
  found: readonly unknown[] | undefined;
}

export function NothingFound({ search, found }: NothingFoundProps) {
  const translate = useTranslate();
  if (!search.trim() || found?.length !== 0) return null;
  return (
    <Typography role="status" variant="body2" color="text.secondary" sx={{ p: 2, textAlign: 'center' }}>
      {translate('search.nothingFound')}
    </Typography>
  );
}
