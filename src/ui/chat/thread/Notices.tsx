import { Alert, AlertTitle, Box, Button, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import { messageOf } from '../../shell/errors';

/** In the place of a talk that is still to begin. */
export function NothingSaid() {
  const translate = useTranslate();
  return (
    <Box sx={{ m: 'auto', textAlign: 'center', p: 2 }}>
      <Typography variant="subtitle1">{translate('chat.thread.emptyTitle')}</Typography>
      <Typography variant="body2" color="text.secondary">
        {translate('chat.thread.emptyDescription')}
      </Typography>
    </Box>
  );
}

export function PromptMissing() {
  const translate = useTranslate();
  return (
    <Alert severity="warning">
      <AlertTitle>{translate('chat.thread.promptMissingTitle')}</AlertTitle>
      {translate('chat.thread.promptMissingDescription')}
    </Alert>
  );
}

export function ReplyFailed({ error, onRetry }: { error: Error; onRetry: () => void }) {
  const translate = useTranslate();
  return (
    <Alert
      severity="error"
      action={
        <Button color="inherit" size="small" onClick={onRetry}>
          {translate('chat.thread.retryFailedSend')}
        </Button>
      }
    >
      <AlertTitle>{translate('chat.thread.failureBannerTitle')}</AlertTitle>
      {messageOf(error)}
    </Alert>
  );
}

/** Who answers here, and no one else. */
export function CharacterIdentity({ name }: { name: string }) {
  const translate = useTranslate();
  return (
    <Box sx={{ display: 'flex', alignItems: 'baseline', gap: 1, px: 0.5 }}>
      <Typography variant="caption" color="text.secondary">
        {translate('chat.thread.characterIdentityLabel')}
      </Typography>
      <Typography variant="subtitle2" noWrap>
        {name}
      </Typography>
    </Box>
  );
}
