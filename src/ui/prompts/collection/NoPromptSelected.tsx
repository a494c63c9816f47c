/*
 * Centres a fixed heading and a second line in the free space, where `hint` is a translation key
 * and not the finished text.
 */
import { Box, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';

/** The placeholder that is shown until a prompt is selected. */
export function NoPromptSelected({ hint }: { hint: string }) {
  const translate = useTexts();
  return (
    <Box sx={{ display: 'grid', placeContent: 'center', textAlign: 'center', height: 1, minHeight: 160 }}>
      <Typography variant="h6" component="h2">
        {translate('prompts.detailView.selectPrompt_action_instruction')}
      </Typography>
      <Typography color="text.secondary">{translate(hint)}</Typography>
    </Box>
  );
}
