import { Alert, Box, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useTranslate } from 'react-admin';
import { messageOf } from '../errors';

/** In the middle of a novel's page while that has nothing else to show. */
export function CenteredNotice({ children }: { children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'center', minHeight: '90vh' }}>
      {children}
    </Box>
  );
}

/** In place of a screen whose novel was deleted or never was. */
export function NovelNotFound() {
  const translate = useTranslate();
  return (
    <CenteredNotice>
      <Typography color="text.secondary">{translate('novels.manuscript.novelEdit.notFound')}</Typography>
    </CenteredNotice>
  );
}

/** `text` is the key of a sentence that ends in the error's message. */
export function LoadFailure({ text, error }: { text: string; error: unknown }) {
  const translate = useTranslate();
  return (
    <CenteredNotice>
      <Alert severity="error">{translate(text, { message: messageOf(error) })}</Alert>
    </CenteredNotice>
  );
}
