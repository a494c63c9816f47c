import { Card } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { Form } from 'react-admin';
import type { NovelPatch } from '#shared/records/novels';
import { useNovelStructure } from '../../novel/NovelEditorProvider';
import { useHistoryRefresh } from '../../novel/structure-actions';
import { bridge } from '../../shell/bridge';
import { NovelForm } from '../form/NovelForm';
import { AutoSave } from './AutoSave';
import { DeleteNovelSection } from './DeleteNovelSection';

const whileEditing = { keepDirtyValues: true };

/** What the book is called, who writes it, in what language and structure; and its end. */
export function NovelMetaSettings() {
  const { novelStructure, refetch } = useNovelStructure();
  const client = useQueryClient();
  const refreshHistory = useHistoryRefresh();
  const novel = useMemo(() => {
    const { acts: _, ...record } = novelStructure!;
    return record;
  }, [novelStructure]);

  const save = async (changes: NovelPatch) => {
    await bridge.novels.update(novel.id, changes);
    await refetch();
    client.invalidateQueries({ queryKey: ['novels', 'getList'] });
    refreshHistory();
  };
  return (
    <Card variant="outlined" sx={{ p: { xs: 2, sm: 4 } }}>
      <Form record={novel} resetOptions={whileEditing}>
        <NovelForm />
        <DeleteNovelSection />
        <AutoSave
          statusKey={`novel-${novel.id}`}
          debounce={500}
          save={save}
          typographyProps={{ sx: { mt: 1.5 } }}
        />
      </Form>
    </Card>
  );
}
