import { Alert, Box, CircularProgress, Typography } from '@mui/material';
import { type ReactNode, useEffect } from 'react';
import { useGetOne, useTranslate } from 'react-admin';
import { useNavigate, useParams } from 'react-router';
import type { Novel } from '#shared/records/novels';
import { messageOf } from '../shell/errors';
import { resolveNovelOpenPath } from './open-path';

/** Opens a novel where the writer last was, for links that name only the novel. */
export function ManuscriptLoader() {
  const translate = useTranslate();
  const { novelId } = useParams();
  const {
    data: novel,
    isPending,
    error,
  } = useGetOne<Novel>('novels', { id: novelId! }, { enabled: !!novelId });
  useReplacement(novel);
  if (error) {
    const message = messageOf(error);
    return (
      <Alert severity="error">
        {translate('novels.manuscript.novelLoader.failedToLoadNovel', { message })}
      </Alert>
    );
  }
  if (!novel && !isPending) {
    return (
      <Centered>
        <Typography color="text.secondary">{translate('novels.manuscript.novelEdit.notFound')}</Typography>
      </Centered>
    );
  }
  return (
    <Centered>
      <CircularProgress />
    </Centered>
  );
}

function useReplacement(novel: Novel | undefined) {
  const navigate = useNavigate();
  useEffect(() => {
    if (!novel) return;
    let isWanted = true;
    resolveNovelOpenPath({ novelId: novel.id, fallbackViewPosition: novel.viewPosition }).then((path) => {
      if (isWanted) navigate(path, { replace: true });
    });
    return () => {
      isWanted = false;
    };
  }, [novel, navigate]);
}

function Centered({ children }: { children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'center', minHeight: '100vh' }}>
      {children}
    </Box>
  );
}
