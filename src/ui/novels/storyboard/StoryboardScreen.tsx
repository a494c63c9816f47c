import { Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useState } from 'react';
import { Loading, useTranslate } from 'react-admin';
import { LoadFailure, NovelNotFound } from '../../kit/notices/Notices';
import { ManuscriptToolbar, type StoryboardLayout } from '../../manuscript/ManuscriptToolbar';
import { useLoreOfNovel } from '../../novel/lore-of-novel';
import { useNovelStructure } from '../../novel/NovelEditorProvider';
import type { NovelStructure } from '../../novel/novel-structure';
import { useSceneTexts } from '../../novel/use-scene-texts';
import { StoryboardTable } from './StoryboardTable';
import { useStayingPlace } from './scroll-position';

/** The novel as cards on a table. */
export function StoryboardScreen() {
  const { novelStructure, isLoading, error } = useNovelStructure();
  // The cards name it, and would grow when it comes.
  const lore = useLoreOfNovel(novelStructure?.id);
  if (isLoading || lore.isLoading) return <Loading />;
  if (error) return <LoadFailure text="novels.storyboard.failedToLoadNovelData" error={error} />;
  if (!novelStructure) return <NovelNotFound />;
  return <Storyboard key={novelStructure.id} novel={novelStructure} />;
}

function Storyboard({ novel }: { novel: NovelStructure }) {
  const translate = useTranslate();
  const [sceneLayout, onSceneLayoutChange] = useState<StoryboardLayout>('masonry');
  const [chapterLayout, onChapterLayoutChange] = useState<StoryboardLayout>('masonry');
  useSceneTexts();
  useStayingPlace(novel.id);
  return (
    <>
      <Typography component="h1" sx={visuallyHidden}>
        {translate('novels.storyboard.title', { title: novel.title })}
      </Typography>
      <ManuscriptToolbar
        mode="storyboard"
        storyboardLayout={{ sceneLayout, chapterLayout, onSceneLayoutChange, onChapterLayoutChange }}
      />
      <StoryboardTable novel={novel} sceneLayout={sceneLayout} chapterLayout={chapterLayout} />
    </>
  );
}
