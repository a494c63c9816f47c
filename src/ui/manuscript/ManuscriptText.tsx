/*
 * Draws the open novel as one page. NovelParts reads the structure, the view and the outline
 * setting, shares them through ManuscriptContext and picks one of three layouts by structure mode.
 * Each layout ends in Scenes, which splits a list of scenes into chunks and puts dividers between
 * them. Headings travel down as children, so that they land inside the first chunk. The act and
 * chapter blocks are memoized and skip a render of their parent as long as their props are the
 * same objects.
 */
import { Box } from '@mui/material';
import { Fragment, memo, type ReactNode, useMemo } from 'react';
import { chunksOf } from '../kit/lists/chunks';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import {
  chaptersOf,
  type StructureAct,
  type StructureChapter,
  type StructureScene,
  scenesOf,
} from '../novel/novel-structure';
import { sceneNumber, useSceneName } from '../novel/part-names';
import { ActAddButtons, AddActButton, AddSceneButton } from './AddButtons';
import { moveBetweenScenes } from './arrow-keys-between-scenes';
import { HeadingTitle } from './HeadingTitle';
import { useManuscriptView } from './ManuscriptViewSwitcher';
import { ManuscriptContext, Row, useManuscript } from './manuscript-context';
import { manuscriptSx } from './manuscript-layout';
import { ActOutlineCard, ChapterOutlineCard } from './OutlineCards';
import { useOutlineSidebar } from './outline-preference';
import { usePartActions } from './part-actions';
import { SceneBlock } from './SceneBlock';
import { SceneChunk } from './SceneChunk';
import { SceneDivider } from './SceneDivider';

/** The text of the manuscript: all acts, chapters and scenes in order. Its large style sheet is computed only once. */
export const ManuscriptText = () => (
  <Box sx={manuscriptSx} onKeyDown={moveBetweenScenes}>
    <div id="novel-top" />
    <NovelParts />
  </Box>
);

/**
 * The assertion holds because ManuscriptScreen renders the text only once a structure has been
 * loaded.
 */
function NovelParts() {
  const { id: novelId, acts, structureMode } = useNovelEditor().novelStructure!;
  const { isOutlineSidebarOpen: isOutlineOpen } = useOutlineSidebar();
  const { view: viewMode } = useManuscriptView();
  const actions = usePartActions(acts);
  // A new object here would render every reader of the context again, even inside memoized blocks,
  // so it changes only with one of its five values.
  const state = useMemo(
    () => ({ novelId, structureMode, viewMode, isOutlineOpen, actions }),
    [novelId, structureMode, viewMode, isOutlineOpen, actions],
  );
  // Each mode has a component of its own. When the mode changes, React therefore discards the
  // whole tree below and builds a new one, instead of updating it.
  const Parts = {
    acts_chapters_scenes: ActsOfNovel,
    chapters_scenes: ChaptersOfNovel,
    scenes_only: ScenesOfNovel,
  }[structureMode];
  return (
    <ManuscriptContext value={state}>
      <Parts acts={acts} />
    </ManuscriptContext>
  );
}

interface PartsProps {
  acts: StructureAct[];
}

const ActsOfNovel = ({ acts }: PartsProps) => (
  <>
    {acts.map((act) => (
      <ActBlock key={act.id} act={act} />
    ))}
    <AddActButton />
  </>
);

/** The chapters of all acts. Without visible acts, they all count as parts of the first one. */
const ChaptersOfNovel = ({ acts }: PartsProps) => (
  <>
    {acts.map((act) => (
      <Chapters key={act.id} act={act} actPosition={acts[0]!.position} />
    ))}
    <ActAddButtons actId={acts[0]?.id} lastChapterId={acts[0]?.chapters.at(-1)?.id} />
  </>
);

/**
 * Runs the scenes of all chapters together as one list. The first chapter and the first act stand
 * in for the real ones, and new scenes go to that chapter too. An empty novel never reads the
 * missing chapter, because it is used only while a scene is drawn.
 */
function ScenesOfNovel({ acts }: PartsProps) {
  const chapters = chaptersOf({ acts });
  return (
    <>
      <Scenes scenes={scenesOf({ acts })} chapter={chapters[0]!} actPosition={acts[0]?.position ?? 1} />
      <AddSceneButton chapterId={chapters[0]?.id} />
    </>
  );
}

const ActBlock = memo(function ActBlock({ act }: { act: StructureAct }) {
  return (
    <SceneChunk id={`act-${act.id}`} className="act" scenes={scenesOf({ acts: [act] })}>
      <Row outline={<ActOutlineCard act={act} />}>
        <HeadingTitle kind="act" heading={act} />
      </Row>
      <Chapters act={act} actPosition={act.position} />
      <ActAddButtons actId={act.id} lastChapterId={act.chapters.at(-1)?.id} />
    </SceneChunk>
  );
});

/**
 * The position is passed beside the act because it can differ from the act's own: ChaptersOfNovel
 * hands in that of the first act for all of them.
 */
const Chapters = ({ act, actPosition }: { act: StructureAct; actPosition: number }) =>
  act.chapters.map((chapter, index) => (
    <ChapterBlock
      key={chapter.id}
      chapter={chapter}
      actPosition={actPosition}
      isLast={index === act.chapters.length - 1}
    />
  ));

interface ChapterBlockProps {
  chapter: StructureChapter;
  actPosition: number;
  /** Whether the buttons of the act follow, so that the chapter needs none. */
  isLast: boolean;
}

/**
 * The heading is a child of Scenes and not a sibling, which keeps it in the same chunk as the
 * first scene. The button appears only in a chapter without scenes, and not while a single scene
 * is shown.
 */
const ChapterBlock = memo(function ChapterBlock({ chapter, actPosition, isLast }: ChapterBlockProps) {
  const { viewMode } = useManuscript();
  return (
    <section id={`chapter-${chapter.id}`} className="chapter">
      <Scenes scenes={chapter.scenes} chapter={chapter} actPosition={actPosition}>
        <Row outline={<ChapterOutlineCard chapter={chapter} />}>
          <HeadingTitle kind="chapter" heading={chapter} />
        </Row>
      </Scenes>
      {chapter.scenes.length === 0 && !isLast && viewMode !== 'scene' && (
        <AddSceneButton chapterId={chapter.id} />
      )}
    </section>
  );
});

interface ScenesProps {
  scenes: readonly StructureScene[];
  /**
   * The chapter by which scenes are named and numbered. In a novel of scenes only, this is the
   * first one, even for scenes stored in another.
   */
  chapter: StructureChapter;
  actPosition: number;
  /** The heading above the first scene. */
  children?: ReactNode;
}

function Scenes({ scenes, chapter, actPosition, children }: ScenesProps) {
  const nameOf = useSceneName(useManuscript().structureMode);
  // A divider precedes each scene but the first of the whole list, so both indexes count. The
  // first scene of chunk 0 gives 0 + 0 and has none, while the first scene of chunk 1 gives 1 + 0
  // and gets one.
  return chunksOf(scenes, ({ id }) => id).map(({ key, items }, chunkIndex) => (
    <SceneChunk key={key} scenes={items}>
      {chunkIndex === 0 && children}
      {items.map((scene, index) => (
        <Fragment key={scene.id}>
          {chunkIndex + index > 0 && (
            <Row>
              <SceneDivider />
            </Row>
          )}
          <SceneBlock
            scene={scene}
            name={nameOf(scene, chapter)}
            number={sceneNumber(scene, chapter)}
            chapterPosition={chapter.position}
            actPosition={actPosition}
          />
        </Fragment>
      ))}
    </SceneChunk>
  ));
}
