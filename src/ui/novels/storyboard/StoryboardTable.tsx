/*
 * Lays out the storyboard for the novel's structure mode: act cards with everything nested in
 * them, or one flat list of chapters or scenes. `useStoryboard` supplies the acts, the functions
 * that order them and the card actions. The actions reach the cards at every depth through
 * `StoryboardProvider`, while the ordering functions go only to the top list. A button below each
 * list adds another card of its kind.
 */
import { Box } from '@mui/material';
import { useContext, useLayoutEffect } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { SortableList } from '../../kit/sorting/SortableList';
import type { StoryboardLayout } from '../../manuscript/ManuscriptToolbar';
import { chaptersOf, type NovelStructure, scenesOf } from '../../novel/novel-structure';
import { RenderQueueContext } from '../../novel/render-queue';
import { AddCardButton } from './AddCardButton';
import { EdgeScrolledList } from './EdgeScrolledList';
import { StoryboardActCard } from './StoryboardActCard';
import { StoryboardChapterCard } from './StoryboardChapterCard';
import { StoryboardSceneCard } from './StoryboardSceneCard';
import { StoryboardProvider } from './storyboard-context';
import { storyboardSx } from './storyboard-look';
import { type Storyboard, useStoryboard } from './use-storyboard';

interface StoryboardTableProps {
  novel: NovelStructure;
  sceneLayout: StoryboardLayout;
  chapterLayout: StoryboardLayout;
}

/** The cards of the storyboard. The structure mode decides whether they are acts, chapters or scenes. */
export function StoryboardTable({ novel, sceneLayout, chapterLayout }: StoryboardTableProps) {
  // Called once here and handed down, so the lists and the cards work with the same acts and
  // actions.
  const table = useStoryboard(novel);
  // The effect below has no dependency list, so it runs after every render of the table, including
  // one that brings new cards or another layout.
  const queue = useContext(RenderQueueContext);
  // The visible cards are complete before the browser paints.
  useLayoutEffect(queue.runInView);
  return (
    <StoryboardProvider value={table.cardActions}>
      <Box sx={storyboardSx}>
        {novel.structureMode === 'scenes_only' ? (
          <SceneCards table={table} layout={sceneLayout} novelTitle={novel.title} />
        ) : novel.structureMode === 'chapters_scenes' ? (
          <ChapterCards table={table} layout={chapterLayout} novelTitle={novel.title} />
        ) : (
          <ActCards table={table} />
        )}
      </Box>
    </StoryboardProvider>
  );
}

/**
 * Acts take no layout: the toolbar's choices apply only to the two flat lists.
 */
function ActCards({ table: { acts, orderActs, addAct } }: { table: Storyboard }) {
  const text = useTexts('novels.storyboard');
  return (
    <>
      <SortableList
        aria-label={text('actsStoryboard')}
        list={acts}
        setList={orderActs}
        group="acts"
        handle="act-drag-handle"
        swapThreshold={0.3}
      >
        {acts.map((act) => (
          <StoryboardActCard key={act.id} act={act} />
        ))}
      </SortableList>
      <AddCardButton
        variant="outlined"
        aria-label={text('addNewActAriaLabel_action_command')}
        onClick={addAct}
        sx={belowCards}
      >
        {text('newAct')}
      </AddCardButton>
    </>
  );
}

/**
 * `novelTitle` stands where a nested card would name its act or chapter, since the flat lists show
 * no such parent.
 */
interface FlatProps {
  table: Storyboard;
  layout: StoryboardLayout;
  novelTitle: string;
}

/**
 * Shows the chapters of all acts in one list. A new order is passed to `orderChapters` as a whole
 * list, unlike the nested lists, which report a drop.
 */
function ChapterCards({ table: { acts, cardActions, orderChapters }, layout, novelTitle }: FlatProps) {
  const chapters = chaptersOf({ acts });
  // The first act stands for the whole list: it receives new chapters and gives the list its
  // `data-act-id`. Without acts it is undefined, and `onAddChapter` is called with undefined.
  const firstAct = acts[0];
  const text = useTexts('novels.storyboard.actCard');
  return (
    <>
      <EdgeScrolledList
        className={layout}
        list={chapters}
        setList={orderChapters}
        group="chapters"
        handle="chapter-drag-handle"
        data-act-id={firstAct?.id}
      >
        {chapters.map((chapter) => (
          <StoryboardChapterCard
            key={chapter.id}
            chapter={chapter}
            layout={layout === 'list' ? 'standalone' : 'masonry'}
          />
        ))}
      </EdgeScrolledList>
      <AddCardButton
        variant="outlined"
        aria-label={text('newChapterAriaLabel_action_command', { actTitle: novelTitle })}
        onClick={() => cardActions.onAddChapter(firstAct?.id)}
        sx={belowCards}
      >
        {text('newChapter')}
      </AddCardButton>
    </>
  );
}

/**
 * Shows the scenes of all chapters in one list and numbers them straight through. With chapters of
 * 3 and 2 scenes, the numbers would run from 1 to 5 instead of starting again at the second
 * chapter.
 */
function SceneCards({ table: { acts, cardActions, orderScenes }, layout, novelTitle }: FlatProps) {
  const scenes = scenesOf({ acts });
  // New scenes go to the first chapter of the first act. Both steps may find nothing, since there
  // may be no act or an act without chapters, and `onAddScene` then gets undefined.
  const firstChapter = acts[0]?.chapters[0];
  const text = useTexts('novels.storyboard.chapterCard');
  return (
    <>
      <EdgeScrolledList
        className={layout}
        list={scenes}
        setList={orderScenes}
        group="scenes"
        handle="scene-drag-handle"
        data-chapter-id={firstChapter?.id}
      >
        {scenes.map((scene, index) => (
          <StoryboardSceneCard key={scene.id} scene={scene} sceneNumber={index + 1} layout={layout} />
        ))}
      </EdgeScrolledList>
      <AddCardButton
        variant="outlined"
        aria-label={text('newSceneAriaLabel_action_command', { chapterTitle: novelTitle })}
        onClick={() => cardActions.onAddScene(firstChapter?.id)}
        sx={belowCards}
      >
        {text('newScene')}
      </AddCardButton>
    </>
  );
}

/**
 * Shared by the three add buttons. A Material UI button is an inline box by default, for which
 * automatic side margins don't centre anything; `flex` makes it a block that they can centre.
 */
const belowCards = { display: 'flex', mx: 'auto', mt: 3 };
