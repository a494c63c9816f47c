import { Box, Stack } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { preferencesQuery } from '../../../kit/records/novel-preferences';
import { useNovelEditor } from '../../../novel/NovelEditorProvider';
import { NovelSettingsForm } from '../NovelSettingsForm';
import { AutoSummarySettingsSection } from './AutoSummarySettings';
import { DialogueLineSettingsSection } from './DialogueLineSettings';
import { ProseSettings } from './ProseSettings';

/** The settings for the prose of a novel and for the texts that models write automatically. */
export function NovelWritingSettings() {
  const novelId = useNovelEditor().novelStructure!.id;
  const { isFetched } = useQuery(preferencesQuery(novelId));
  return (
    <Box sx={{ display: 'grid', gap: 3, alignItems: 'start', gridTemplateColumns: { lg: '1fr 1fr' } }}>
      <NovelSettingsForm name="prose">
        <ProseSettings />
      </NovelSettingsForm>
      <Stack spacing={3}>
        <DialogueLineSettingsSection novelId={novelId} />
        {/* This section waits for the fields above it. Otherwise they would push it down when they appear. */}
        {isFetched && <AutoSummarySettingsSection novelId={novelId} />}
      </Stack>
    </Box>
  );
}
