import { Box } from '@mui/material';
import { Fragment, memo, type ReactNode, useMemo, useRef } from 'react';
import type { StructureMode } from '#shared/records/novels';
import { focusField } from '../kit/keys/focus-new-field';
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
import { useStructureActions } from '../novel/structure-actions';
import { ActAddButtons, AddActButton, AddSceneButton } from './AddButtons';
import { moveBetweenScenes } from './arrow-keys-between-scenes';
import { HeadingTitle } from './HeadingTitle';
import { useManuscriptView } from './ManuscriptViewSwitcher';
import { manuscriptSx } from './manuscript-layout';
import { ActOutlineCard, ChapterOutlineCard } from './OutlineCards';
import { useOutlineSidebar } from './outline-preference';
import { SceneBlock } from './SceneBlock';
import { SceneChunk } from './SceneChunk';
import { SceneDivider } from './SceneDivider';

/** The properties of all parts of the text. They stay the same when a part changes, so that no other part renders. */
interface SharedProps {
  novelId: string;
  structureMode: StructureMode;
  view: string;
  isOutlineOpen: boolean;
  actions: ReturnType<typeof usePartActions>;
}

/** The text of the manuscript: all acts, chapters and scenes in order. Its large style sheet is computed only once. */
export const ManuscriptText = () => (
  <Box sx={manuscriptSx} onKeyDown={moveBetweenScenes}>
    <div id="novel-top" />
    <NovelParts />
  </Box>
);

function NovelParts() {
  const { id: novelId, acts, structureMode } = useNovelEditor().novelStructure!;
  const { isOutlineSidebarOpen: isOutlineOpen } = useOutlineSidebar();
  const { view } = useManuscriptView();
  const actions = usePartActions(novelId, acts);
  const shared = { novelId, structureMode, view, isOutlineOpen, actions };
  const [firstAct] = acts;
  const chapters = chaptersOf({ acts });
  if (structureMode === 'acts_chapters_scenes')
    return (
      <>
        {acts.map((act) => (
          <ActBlock key={act.id} act={act} {...shared} />
        ))}
        <UnderText isOutlineOpen={isOutlineOpen}>
          <AddActButton viewMode={view} onAddAct={actions.addAct} />
        </UnderText>
      </>
    );
  if (structureMode === 'chapters_scenes')
    return (
      <>
        {acts.map((act) => (
          <Chapters key={act.id} act={act} actPosition={firstAct!.position} {...shared} />
        ))}
        {firstAct && <ActButtons act={firstAct} {...shared} />}
      </>
    );
  return (
    <>
      <Scenes
        scenes={chapters.flatMap(({ scenes }) => scenes)}
        chapter={chapters[0]!}
        actPosition={firstAct?.position ?? 1}
        {...shared}
      />
      <UnderText isOutlineOpen={isOutlineOpen}>
        <AddSceneButton chapterId={chapters[0]?.id} onAddScene={actions.addScene} />
      </UnderText>
    </>
  );
}

/** The actions of the page. A new part gets the focus. */
function usePartActions(novelId: string, acts: readonly StructureAct[]) {
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const actions = useStructureActions(actsRef);
  return useMemo(() => {
    const { handleAddAct, handleAddChapter, handleAddScene } = actions;
    return {
      ...actions,
      addAct: () => focusField(`#act-${handleAddAct(novelId)} textarea`),
      addChapter: (actId: string) => focusField(`#chapter-${handleAddChapter(actId)} textarea`),
      addScene: (chapterId?: string) =>
        focusField(`#scene-${handleAddScene(chapterId)} .scene-text .ProseMirror`),
    };
  }, [novelId, actions]);
}

const ActBlock = memo(function ActBlock({ act, ...shared }: SharedProps & { act: StructureAct }) {
  const { structureMode, isOutlineOpen, actions } = shared;
  return (
    <SceneChunk id={`act-${act.id}`} className="act" scenes={scenesOf({ acts: [act] })}>
      <Row
        main={<HeadingTitle kind="act" heading={act} mode={structureMode} />}
        outline={isOutlineOpen && <ActOutlineCard act={act} onDelete={actions.handleDeleteAct} />}
      />
      <Chapters act={act} actPosition={act.position} {...shared} />
      <ActButtons act={act} {...shared} />
    </SceneChunk>
  );
});

const ActButtons = ({
  act,
  view,
  structureMode,
  isOutlineOpen,
  actions,
}: SharedProps & { act: StructureAct }) => (
  <UnderText isOutlineOpen={isOutlineOpen}>
    <ActAddButtons
      actId={act.id}
      lastChapterId={act.chapters.at(-1)?.id}
      viewMode={view}
      structureMode={structureMode}
      onAddScene={actions.addScene}
      onAddChapter={actions.addChapter}
    />
  </UnderText>
);

const Chapters = ({ act, ...props }: SharedProps & { act: StructureAct; actPosition: number }) =>
  act.chapters.map((chapter, index) => (
    <ChapterBlock key={chapter.id} chapter={chapter} isLast={index === act.chapters.length - 1} {...props} />
  ));

interface ChapterBlockProps extends SharedProps {
  chapter: StructureChapter;
  actPosition: number;
  /** Whether the buttons of the act follow, so that the chapter needs none. */
  isLast: boolean;
}

const ChapterBlock = memo(function ChapterBlock({ isLast, ...props }: ChapterBlockProps) {
  const { chapter, view, structureMode, isOutlineOpen, actions } = props;
  return (
    <section id={`chapter-${chapter.id}`} className="chapter">
      <Scenes scenes={chapter.scenes} {...props}>
        <Row
          main={<HeadingTitle kind="chapter" heading={chapter} mode={structureMode} />}
          outline={
            isOutlineOpen && <ChapterOutlineCard chapter={chapter} onDelete={actions.handleDeleteChapter} />
          }
        />
      </Scenes>
      {chapter.scenes.length === 0 && !isLast && view !== 'scene' && (
        <UnderText isOutlineOpen={isOutlineOpen}>
          <AddSceneButton chapterId={chapter.id} onAddScene={actions.addScene} />
        </UnderText>
      )}
    </section>
  );
});

interface ScenesProps extends SharedProps {
  scenes: readonly StructureScene[];
  chapter: StructureChapter;
  actPosition: number;
  /** The heading above the first scene. */
  children?: ReactNode;
}

function Scenes({ scenes, chapter, actPosition, children, ...shared }: ScenesProps) {
  const { novelId, structureMode, isOutlineOpen, actions } = shared;
  const nameOf = useSceneName(structureMode);
  return chunksOf(scenes, ({ id }) => id).map(({ key, items }, chunkIndex) => (
    <SceneChunk key={key} scenes={items}>
      {chunkIndex === 0 && children}
      {items.map((scene, index) => (
        <Fragment key={scene.id}>
          {chunkIndex + index > 0 && <Row main={<SceneDivider />} outline={isOutlineOpen && <span />} />}
          <SceneBlock
            scene={scene}
            name={nameOf(scene, chapter)}
            number={sceneNumber(scene, chapter)}
            chapterPosition={chapter.position}
            actPosition={actPosition}
            novelId={novelId}
            structureMode={structureMode}
            isOutlineOpen={isOutlineOpen}
            onDeleteScene={actions.handleDeleteScene}
          />
        </Fragment>
      ))}
    </SceneChunk>
  ));
}

const Row = ({ main, outline }: { main: ReactNode; outline: ReactNode }) => (
  <div className="row">
    <div className="main-column">{main}</div>
    {outline && <div className="outline-column">{outline}</div>}
  </div>
);

const UnderText = ({ isOutlineOpen, children }: { isOutlineOpen: boolean; children: ReactNode }) => (
  <Row main={children} outline={isOutlineOpen && <span />} />
);
