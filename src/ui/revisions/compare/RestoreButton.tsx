import Restore from '@mui/icons-material/SettingsBackupRestore';
import { Button } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { EditorDocument } from '#shared/documents/index';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { DeletionDialog } from '../../kit/notices/DeletionDialog';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { readRevision } from '../history';
import { keepHidden } from './keep-hidden';

interface RestoreButtonProps {
  /** The scene to restore. Null when the comparison offers none. */
  sceneId: string | null;
  revisionId: string | undefined;
  /** Called before the draft changes, because the change may select another revision for comparison. */
  onRestore: (revisionId: string) => void;
}

/**
 * Restores the text of a scene from a revision. The current text is saved as a revision first, and what it hides from models
 * stays hidden.
 */
export function RestoreButton({ sceneId, revisionId, onRestore }: RestoreButtonProps) {
  const text = useTexts('novels.diffMock.actions');
  const client = useQueryClient();
  /** The restore to be confirmed. It keeps its own ids, because the selection may change while the dialog is open. */
  const [asked, setAsked] = useState<{ sceneId: string; sceneRevisionId: string; revisionId: string } | null>(
    null,
  );
  const { isRestoring, restore, tellFailure } = useRestore();
  const ask = async (choice: { sceneId: string; revisionId: string }) => {
    try {
      const { sceneRevisionMap } = await readRevision(client, choice.revisionId);
      const sceneRevisionId = sceneRevisionMap[choice.sceneId];
      if (!sceneRevisionId) throw new Error(text('restoreWithoutText'));
      setAsked({ ...choice, sceneRevisionId });
    } catch (error) {
      tellFailure(error);
    }
  };
  return (
    <>
      <Button
        variant="contained"
        startIcon={<Restore />}
        disabled={!sceneId || !revisionId}
        // The dialog returns the focus to this button. A disabled button would lose it.
        aria-disabled={isRestoring}
        onClick={() => sceneId && revisionId && !isRestoring && ask({ sceneId, revisionId })}
      >
        {text('restore')}
      </Button>
      {asked && (
        <DeletionDialog
          question={text('restoreConfirm')}
          action={text('restore')}
          onDelete={() => {
            onRestore(asked.revisionId);
            void restore(asked.sceneId, asked.sceneRevisionId);
          }}
          onClose={() => setAsked(null)}
        />
      )}
    </>
  );
}

function useRestore() {
  const translate = useTexts();
  const notify = useNotify();
  const { refetch } = useNovelEditor();
  const [isRestoring, setRestoring] = useState(false);

  const tellFailure = (error: unknown) => {
    console.error('Failed to restore revision:', error);
    notify(`${translate('novels.diffMock.actions.restoreError')} ${messageOf(error)}`, { type: 'error' });
  };
  const restore = async (sceneId: string, sceneRevisionId: string) => {
    setRestoring(true);
    try {
      const { data: revision } = await bridge.sceneRevisions.getOne(sceneRevisionId);
      if (!revision) throw new Error('Scene revision not found');
      const { data: present } = await bridge.scenes.getTexts([sceneId]);
      const older = (revision.contentJson ?? null) as EditorDocument | null;
      const content = keepHidden(older, present[0]?.content ?? null);
      await bridge.scenes.update(sceneId, { content });
      await bridge.sceneRevisions.create({ sceneId, content, source: 'manual' });
      await refetch();
      notify(translate('novels.diffMock.actions.restoreSuccess'), { type: 'info' });
    } catch (error) {
      tellFailure(error);
    } finally {
      setRestoring(false);
    }
  };
  return { isRestoring, restore, tellFailure };
}
