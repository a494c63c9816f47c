import { Button, Stack, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';

export function EmptyState({ onAdd }: { onAdd: () => void }) {
  const translate = useTranslate();
  const text = (name: string, context?: string) =>
    translate(`ai.providers.dialog.emptyState.${name}`, { context });
  return (
    <Stack sx={{ alignItems: 'center', textAlign: 'center', gap: 2, maxWidth: 520, mx: 'auto', py: 6 }}>
      <Typography variant="h6" component="h2">
        {text('title')}
      </Typography>
      <Typography color="text.secondary">{text('description')}</Typography>
      <Typography>{text('whatToInstall')}</Typography>
      <Button variant="contained" onClick={onAdd}>
        {text('addButton', 'action_command')}
      </Button>
    </Stack>
  );
}
