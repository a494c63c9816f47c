/*
 * Renders a chapter as a card with a header, a sortable list of its scenes and a button that adds
 * one. The same card serves inside an act and on its own, with the layout changing only its class.
 * Dropped scenes, copies, deletions and additions go to the actions of the storyboard context.
 */
import { memo } from 'react';
import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../../i18n/use-texts';
import { SortableList } from '../../kit/sorting/SortableList';
import type { StructureChapter } from '../../novel/novel-structure';
import { usePartName } from '../../novel/part-names';
import { AddCardButton } from './AddCardButton';
import { CardHeader } from './CardHeader';
import { CardTitle } from './CardTitle';
import { StoryboardSceneCard } from './StoryboardSceneCard';
import { useStoryboardContext } from './storyboard-context';

/** The layout of a chapter card: inside an act, in its own row, or in a grid. */
type ChapterCardLayout = 'nested' | 'standalone' | 'masonry';

interface StoryboardChapterCardProps {
  chapter: StructureChapter;
  /**
   * Act cards leave this out and get `nested`.
   */
  layout?: ChapterCardLayout;
}

/**
 * Memoized by the identity of `chapter` and the value of `layout`, so an edit must produce a new
 * chapter object to be shown.
 */
export const StoryboardChapterCard = memo(function StoryboardChapterCard({
  chapter,
  layout = 'nested',
}: StoryboardChapterCardProps) {
  const translate = useTexts();
  const text = useTexts('novels.storyboard.chapterCard');
  // The lists of all chapter cards share the group `scenes` and the same `onSceneDrop`.
  // `data-chapter-id` on each list tells which chapter it belongs to.
  const actions = useStoryboardContext();
  // Scenes are numbered by their place in this list, so the count starts again in each chapter:
  // the first scene is 1 even if the chapter before has five.
  const { id, scenes } = chapter;
  // The number comes from the chapter's own position, not from its place among the cards shown.
  const label = usePartName()('chapter', positionToNumber(chapter.position));
  const name = chapter.title || label;
  const part = translate('novels.parts.chapterTitled', { name });
  return (
    <section className={`chapter-card ${layout}`} data-chapter-id={id} aria-label={text('card', { name })}>
      <CardHeader
        kind="chapter"
        id={id}
        part={part}
        count={text('scenes', { count: scenes.length })}
        onCopy={() => actions.onCopyChapter(chapter)}
        onDelete={() => actions.onDeleteChapter(id)}
      >
        <CardTitle kind="chapter" heading={chapter} label={label} part={part} />
      </CardHeader>
      <SortableList
        className="chapter-scenes"
        data-chapter-id={id}
        aria-label={text('sceneList', { part })}
        list={scenes}
        onDrop={actions.onSceneDrop}
        group="scenes"
        handle="scene-drag-handle"
        swapThreshold={0.3}
      >
        {scenes.map((scene, index) => (
          <StoryboardSceneCard key={scene.id} scene={scene} sceneNumber={index + 1} />
        ))}
      </SortableList>
      <AddCardButton
        className="add-scene"
        size="small"
        color="inherit"
        aria-label={text('newSceneAriaLabel_action_command', { chapterTitle: name })}
        onClick={() => actions.onAddScene(id)}
      >
        {text('newScene')}
      </AddCardButton>
    </section>
  );
});
