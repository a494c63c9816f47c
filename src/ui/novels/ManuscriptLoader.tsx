import { CircularProgress } from '@mui/material';
import { useEffect } from 'react';
import { useGetOne } from 'react-admin';
import { useNavigate, useParams } from 'react-router';
import type { Novel } from '#shared/records/novels';
import { CenteredNotice, LoadFailure, NovelNotFound } from '../kit/notices/Notices';
import { useIsStaying } from '../kit/saving/UnsavedChangesGuard';
import { prepareNovel } from './open-path';

/** Opens the last position in a novel, for links that name only the novel. */
export function ManuscriptLoader() {
  const { novelId } = useParams();
  const { data: novel, isPending, error } = useGetOne<Novel>('novels', { id: novelId! });
  const navigate = useNavigate();
  const isStayingHere = useIsStaying();
  useEffect(() => {
    if (!novel) return;
    let isWanted = true;
    prepareNovel({ novelId: novel.id, fallbackViewPosition: novel.viewPosition }).then((path) => {
      if (isWanted && isStayingHere()) navigate(path, { replace: true });
    });
    return () => {
      isWanted = false;
    };
  }, [novel, navigate, isStayingHere]);
  if (error) return <LoadFailure text="novels.manuscript.novelLoader.failedToLoadNovel" error={error} />;
  if (!novel && !isPending) return <NovelNotFound />;
  return (
    <CenteredNotice>
      <CircularProgress />
    </CenteredNotice>
  );
}
