import { Card } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useMemo } from 'react';
import { Form } from 'react-admin';
import type { NovelPatch } from '#shared/records/novels';
import { useNovelStructure } from '../../novel/NovelEditorProvider';
import { useHistoryRefresh } from '../../novel/structure-actions';
import { bridge } from '../../shell/bridge';
import { AutoSave } from './AutoSave';

const whileEditing = { keepDirtyValues: true };

/** Around fields of the open novel: saves them while the writer works on them. */
export function NovelSettingsForm({ name, children }: { name: string; children: ReactNode }) {
  const { novelStructure, refetch } = useNovelStructure();
  const client = useQueryClient();
  const refreshHistory = useHistoryRefresh();
  const novel = useMemo(() => {
    const { acts: _, ...record } = novelStructure!;
    return record;
  }, [novelStructure]);

  const save = async ({ title, ...others }: NovelPatch) => {
    // A field that has left the page no longer says that it needs a title: the stored one holds.
    await bridge.novels.update(novel.id, title?.trim() ? { title, ...others } : others);
    await refetch();
    client.invalidateQueries({ queryKey: ['novels', 'getList'] });
    refreshHistory();
  };
  return (
    <Card variant="outlined" sx={{ p: { xs: 2, sm: 4 } }}>
      <Form record={novel} resetOptions={whileEditing}>
        {children}
        <AutoSave
          statusKey={`novel-${name}-${novel.id}`}
          debounce={500}
          save={save}
          typographyProps={{ sx: { mt: 1.5 } }}
        />
      </Form>
    </Card>
  );
}
