import { Button, Stack, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';

export function EmptyState({ onAdd }: { onAdd: () => void }) {
  const text = useTexts('ai.providers.dialog.emptyState');
  return (
    <Stack sx={{ alignItems: 'center', textAlign: 'center', gap: 2, maxWidth: 520, mx: 'auto', py: 6 }}>
      <Typography variant="h6" component="h2">
        {text('title')}
      </Typography>
      <Typography color="text.secondary">{text('description')}</Typography>
      <Typography>{text('whatToInstall')}</Typography>
      <Button variant="contained" onClick={onAdd}>
        {text('addButton_action_command')}
      </Button>
    </Stack>
  );
}
