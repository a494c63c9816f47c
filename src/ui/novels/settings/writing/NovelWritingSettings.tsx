import { Box, Stack } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { preferencesQuery } from '../../../kit/records/novel-preferences';
import { useNovelStructure } from '../../../novel/NovelEditorProvider';
import { NovelSettingsForm } from '../NovelSettingsForm';
import { AutoSummarySettingsSection } from './AutoSummarySettings';
import { DialogueLineSettingsSection } from './DialogueLineSettings';
import { ProseSettings } from './ProseSettings';

/** The novel's voice, and what models write in it without being asked each time. */
export function NovelWritingSettings() {
  const novelId = useNovelStructure().novelStructure!.id;
  const { isFetched } = useQuery(preferencesQuery(novelId));
  return (
    <Box sx={{ display: 'grid', gap: 3, alignItems: 'start', gridTemplateColumns: { lg: '1fr 1fr' } }}>
      <NovelSettingsForm name="prose">
        <ProseSettings />
      </NovelSettingsForm>
      <Stack spacing={3}>
        <DialogueLineSettingsSection novelId={novelId} />
        {/* It does not come before the fields above it, which would push it away. */}
        {isFetched && <AutoSummarySettingsSection novelId={novelId} />}
      </Stack>
    </Box>
  );
}
