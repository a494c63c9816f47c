import Restore from '@mui/icons-material/SettingsBackupRestore';
import { Button } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { EditorDocument } from '#shared/documents/index';
import { useNovelStructure } from '../../novel/NovelEditorProvider';
import { useHistoryRefresh } from '../../novel/structure-actions';
import { bridge } from '../../shell/bridge';
import { DeletionDialog } from '../../shell/DeletionDialog';
import { readRevision } from '../history';

interface RestoreButtonProps {
  /** The scene that is compared with its draft; null while anything else is. */
  sceneId: string | null;
  revisionId: string | undefined;
  onRestored: (revisionId: string) => void;
}

/** Puts the text of a revision back into its scene. What stands there becomes a version of its own first. */
export function RestoreButton({ sceneId, revisionId, onRestored }: RestoreButtonProps) {
  const translate = useTranslate();
  const text = (name: string) => translate(`novels.diffMock.actions.${name}`);
  const notify = useNotify();
  const client = useQueryClient();
  /** What the writer is asked about, whatever is chosen meanwhile. */
  const [asked, setAsked] = useState<{ sceneId: string; versionId: string; revisionId: string } | null>(null);
  const { isRestoring, restore } = useRestore();
  const ask = async (wish: { sceneId: string; revisionId: string }) => {
    const { sceneRevisionMap } = await readRevision(client, wish.revisionId);
    const versionId = sceneRevisionMap[wish.sceneId];
    if (versionId) setAsked({ ...wish, versionId });
    else notify(text('restoreError'), { type: 'error' });
  };
  return (
    <>
      <Button
        variant="contained"
        startIcon={<Restore />}
        disabled={!sceneId || !revisionId || isRestoring}
        onClick={() => sceneId && revisionId && ask({ sceneId, revisionId })}
      >
        {text('restore')}
      </Button>
      {asked && (
        <DeletionDialog
          question={text('restoreConfirm')}
          action={text('restore')}
          onDelete={async () => {
            if (await restore(asked.sceneId, asked.versionId)) onRestored(asked.revisionId);
          }}
          onClose={() => setAsked(null)}
        />
      )}
    </>
  );
}

function useRestore() {
  const translate = useTranslate();
  const notify = useNotify();
  const { refetch } = useNovelStructure();
  const refreshHistory = useHistoryRefresh();
  const [isRestoring, setRestoring] = useState(false);

  const restore = async (sceneId: string, versionId: string) => {
    setRestoring(true);
    try {
      const { data: version } = await bridge.sceneRevisions.getOne(versionId);
      if (!version) throw new Error('Scene revision not found');
      const content = (version.contentJson ?? null) as EditorDocument | null;
      await bridge.scenes.update(sceneId, { content });
      await bridge.sceneRevisions.create({ sceneId, content, source: 'manual' });
      await refetch();
      refreshHistory();
      notify(translate('novels.diffMock.actions.restoreSuccess'), { type: 'info' });
      return true;
    } catch (error) {
      console.error('Failed to restore revision:', error);
      notify(translate('novels.diffMock.actions.restoreError'), { type: 'error' });
      return false;
    } finally {
      setRestoring(false);
    }
  };
  return { isRestoring, restore };
}
