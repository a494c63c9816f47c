import { Alert, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useState } from 'react';
import { Loading, useTranslate } from 'react-admin';
import { ManuscriptToolbar, type StoryboardLayout } from '../../manuscript/ManuscriptToolbar';
import { useNovelStructure } from '../../manuscript/NovelEditorProvider';
import type { NovelStructure } from '../../manuscript/novel-structure';
import { useSceneTexts } from '../../manuscript/use-scene-texts';
import { messageOf } from '../../shell/errors';
import { StoryboardTable } from './StoryboardTable';

/** The novel as cards on a table. */
export function StoryboardScreen() {
  const translate = useTranslate();
  const { novelStructure, isLoading, error } = useNovelStructure();
  if (isLoading) return <Loading />;
  if (error) {
    const message = messageOf(error);
    return (
      <Alert severity="error">{translate('novels.storyboard.failedToLoadNovelData', { message })}</Alert>
    );
  }
  if (!novelStructure) {
    return (
      <Typography color="text.secondary">{translate('novels.manuscript.novelEdit.notFound')}</Typography>
    );
  }
  return <Storyboard key={novelStructure.id} novel={novelStructure} />;
}

function Storyboard({ novel }: { novel: NovelStructure }) {
  const [sceneLayout, onSceneLayoutChange] = useState<StoryboardLayout>('masonry');
  const [chapterLayout, onChapterLayoutChange] = useState<StoryboardLayout>('masonry');
  useSceneTexts();
  return (
    <>
      <Typography component="h1" sx={visuallyHidden}>
        {`Storyboard for "${novel.title}"`}
      </Typography>
      <ManuscriptToolbar
        mode="storyboard"
        storyboardLayout={{ sceneLayout, chapterLayout, onSceneLayoutChange, onChapterLayoutChange }}
      />
      <StoryboardTable novel={novel} sceneLayout={sceneLayout} chapterLayout={chapterLayout} />
    </>
  );
}
