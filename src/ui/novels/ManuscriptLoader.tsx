/*
 * Loads a novel by the id in the address and goes on to the path prepared for it. The spinner
 * stays until that navigation, even when the novel has already arrived. A failed request and a
 * novel that was not found each show their own notice.
 */
import { CircularProgress } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useParams } from 'react-router';
import { CenteredNotice, LoadFailure, NovelNotFound } from '../kit/notices/Notices';
import { useLateNavigate } from '../kit/saving/UnsavedChangesGuard';
import { novelQuery } from '../novel/novel-structure';
import { prepareNovel } from './open-path';

/** Opens the last position in a novel, for links that name only the novel. */
export function ManuscriptLoader() {
  const { novelId } = useParams();
  const { data: novel, isPending, error } = useQuery(novelQuery(novelId));
  const navigate = useLateNavigate();
  useEffect(() => {
    if (!novel) return;
    const path = prepareNovel({ novelId: novel.id, fallbackViewPosition: novel.viewPosition });
    // Replacing the entry in the history keeps the back button from returning here, which would
    // only lead forward again.
    navigate(path, { replace: true });
  }, [novel, navigate]);
  if (error) return <LoadFailure text="novels.manuscript.novelLoader.failedToLoadNovel" error={error} />;
  if (!novel && !isPending) return <NovelNotFound />;
  return (
    <CenteredNotice>
      <CircularProgress />
    </CenteredNotice>
  );
}
