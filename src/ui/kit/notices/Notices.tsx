import { Alert, Box, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../errors';

export function CenteredNotice({ children }: { children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'center', minHeight: '90vh' }}>
      {children}
    </Box>
  );
}

export function NovelNotFound() {
  const translate = useTexts();
  return (
    <CenteredNotice>
      <Typography color="text.secondary">{translate('novels.manuscript.novelEdit.notFound')}</Typography>
    </CenteredNotice>
  );
}

/** The message for data that could not be read. `text` is the key of a sentence that ends with the error message. */
export function LoadFailure({ text, error }: { text: string; error: unknown }) {
  const translate = useTexts();
  return (
    <CenteredNotice>
      <Alert severity="error">{translate(text, { message: messageOf(error) })}</Alert>
    </CenteredNotice>
  );
}
