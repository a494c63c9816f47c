/*
 * Loads what the storyboard needs and then shows it with its toolbar. `StoryboardScreen` settles
 * the cases of loading, failure and a missing novel, so `Storyboard` can count on having a
 * structure. The chosen layouts live in `Storyboard` and go both to the toolbar, which can change
 * them, and to the table, which applies them.
 */
import { Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useState } from 'react';
import { Loading } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { useScrollToTop } from '../../kit/frame/scroll-to-top';
import { LoadFailure, NovelNotFound } from '../../kit/notices/Notices';
import { ManuscriptToolbar, type StoryboardLayout } from '../../manuscript/ManuscriptToolbar';
import { useLoreOfNovel } from '../../novel/lore-of-novel';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import type { NovelStructure } from '../../novel/novel-structure';
import { useSceneTexts } from '../../novel/use-scene-texts';
import { StoryboardTable } from './StoryboardTable';
import { useScrollPosition } from './scroll-position';

/** The storyboard, which shows the parts of a novel as cards. */
export function StoryboardScreen() {
  const { novelStructure, isLoading, error } = useNovelEditor();
  // The cards show lore. Without waiting for it, they would grow when it is loaded.
  const lore = useLoreOfNovel(novelStructure?.id);
  // This comes before the other checks, because a structure that has not arrived yet would
  // otherwise be reported as not found.
  if (isLoading || lore.isLoading) return <Loading />;
  if (error) return <LoadFailure text="novels.storyboard.failedToLoadNovelData" error={error} />;
  if (!novelStructure) return <NovelNotFound />;
  // The key makes another novel mount afresh, which sets both layouts back to `masonry` instead of
  // carrying them over.
  return <Storyboard key={novelStructure.id} novel={novelStructure} />;
}

function Storyboard({ novel }: { novel: NovelStructure }) {
  const translate = useTexts();
  // Scenes and chapters have separate layouts, so changing one leaves the other as it was.
  const [sceneLayout, onSceneLayoutChange] = useState<StoryboardLayout>('masonry');
  const [chapterLayout, onChapterLayoutChange] = useState<StoryboardLayout>('masonry');
  useSceneTexts();
  useScrollToTop();
  useScrollPosition(novel.id);
  return (
    <>
      <Typography component="h1" sx={visuallyHidden}>
        {translate('novels.storyboard.title', { title: novel.title })}
      </Typography>
      <ManuscriptToolbar
        storyboardLayout={{ sceneLayout, chapterLayout, onSceneLayoutChange, onChapterLayoutChange }}
      />
      <StoryboardTable novel={novel} sceneLayout={sceneLayout} chapterLayout={chapterLayout} />
    </>
  );
}
