import { Card } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useMemo } from 'react';
import { Form } from 'react-admin';
import { novels } from '#shared/channels/novels';
import type { NovelPatch } from '#shared/records/novels';
import { bridge } from '../../kit/bridge';
import { preferencesQuery } from '../../kit/records/novel-preferences';
import { requestOf } from '../../kit/saving/unsent-requests';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { AutoSave } from './AutoSave';

const whileEditing = { keepDirtyValues: true };

/** Leaves out an empty title. The title field may have left the page and no longer check that. */
const patchOf = ({ title, ...others }: NovelPatch): NovelPatch =>
  title?.trim() ? { title, ...others } : others;

/** A form for fields of the open novel, which are saved while the writer edits them. */
export function NovelSettingsForm({ name, children }: { name: string; children: ReactNode }) {
  const { novelStructure, refetch } = useNovelEditor();
  const client = useQueryClient();
  const novel = useMemo(() => {
    const { acts: _, ...record } = novelStructure!;
    return record;
  }, [novelStructure]);

  const save = async (changes: NovelPatch) => {
    await bridge.novels.update(novel.id, patchOf(changes));
    // The program may have adapted the writing checks to a new language. Their settings are saved as a whole, so the page
    // must know that before the writer can change one of them.
    await Promise.all([refetch(), client.invalidateQueries(preferencesQuery(novel.id))]);
    client.invalidateQueries({ queryKey: ['novels', 'getList'] });
  };
  return (
    <Card variant="outlined" sx={{ p: { xs: 2, sm: 4 } }}>
      <Form record={novel} resetOptions={whileEditing}>
        {children}
        <AutoSave
          statusKey={`novel-${name}-${novel.id}`}
          save={save}
          asRequest={(changes) => requestOf(novels.update, novel.id, patchOf(changes))}
        />
      </Form>
    </Card>
  );
}
