import { Box } from '@mui/material';
import { Fragment, memo, type ReactNode, useRef } from 'react';
import { useUIState } from '../kit/frame/UIStateProvider';
import { focusField } from '../kit/keys/focus-new-field';
import { chunksOf } from '../kit/lists/chunks';
import {
  chaptersOf,
  type NovelStructure,
  type StructureAct,
  type StructureChapter,
  type StructureScene,
  scenesOf,
} from '../novel/novel-structure';
import { useStructureActions } from '../novel/structure-actions';
import { ActAddButtons, AddActButton, AddSceneButton } from './AddButtons';
import { moveBetweenScenes } from './arrow-keys-between-scenes';
import { HeadingTitle } from './HeadingTitle';
import { useManuscriptView } from './ManuscriptViewSwitcher';
import { manuscriptSx } from './manuscript-layout';
import { ActOutlineCard, ChapterOutlineCard } from './OutlineCards';
import { SceneBlock } from './SceneBlock';
import { SceneChunk } from './SceneChunk';
import { SceneDivider } from './SceneDivider';

interface PlacedScene {
  scene: StructureScene;
  chapter: StructureChapter;
}

/** The text of the manuscript: all acts, chapters and scenes in order. */
export const ManuscriptText = memo(function ManuscriptText({ structure }: { structure: NovelStructure }) {
  const { id: novelId, acts, structureMode = 'acts_chapters_scenes' } = structure;
  const { isOutlineSidebarOpen } = useUIState();
  const { view } = useManuscriptView();
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const actions = useStructureActions(actsRef);
  const addScene = (chapterId?: string) =>
    focusField(`#scene-${actions.handleAddScene(chapterId)} .scene-text .ProseMirror`);
  const addChapter = (actId: string) => focusField(`#chapter-${actions.handleAddChapter(actId)} textarea`);
  const addAct = () => focusField(`#act-${actions.handleAddAct(novelId)} textarea`);
  const chapters = chaptersOf(structure);
  const positionOf = new Map(acts.flatMap((act) => act.chapters.map(({ id }) => [id, act.position])));
  const firstPosition = acts[0]?.position ?? 1;
  const withActs = structureMode === 'acts_chapters_scenes';
  // The last chapter of an act needs no buttons, because those of the act follow it.
  const lastChapters = new Set(acts.map((act) => act.chapters.at(-1)));

  const scenes = (list: PlacedScene[], heading?: ReactNode) =>
    chunksOf(list, ({ scene }) => scene.id).map(({ key, items }, chunkIndex) => (
      <SceneChunk key={key} scenes={items.map(({ scene }) => scene)}>
        {chunkIndex === 0 && heading}
        {items.map(({ scene, chapter }, index) => (
          <Fragment key={scene.id}>
            {chunkIndex + index > 0 && (
              <Row main={<SceneDivider />} outline={isOutlineSidebarOpen && <span />} />
            )}
            <SceneBlock
              scene={scene}
              chapter={chapter}
              actPosition={withActs ? (positionOf.get(chapter.id) ?? firstPosition) : firstPosition}
              novelId={novelId}
              structureMode={structureMode}
              isOutlineOpen={isOutlineSidebarOpen}
              onDeleteScene={actions.handleDeleteScene}
            />
          </Fragment>
        ))}
      </SceneChunk>
    ));
  const chapterBlock = (chapter: StructureChapter) => (
    <section key={chapter.id} id={`chapter-${chapter.id}`} className="chapter">
      {scenes(
        chapter.scenes.map((scene) => ({ scene, chapter })),
        <Row
          main={<HeadingTitle kind="chapter" heading={chapter} mode={structureMode} />}
          outline={
            isOutlineSidebarOpen && (
              <ChapterOutlineCard chapter={chapter} onDelete={actions.handleDeleteChapter} />
            )
          }
        />,
      )}
      {chapter.scenes.length === 0 &&
        !lastChapters.has(chapter) &&
        view !== 'scene' &&
        underText(<AddSceneButton chapterId={chapter.id} onAddScene={addScene} />)}
    </section>
  );
  const underText = (buttons: ReactNode) => <Row main={buttons} outline={isOutlineSidebarOpen && <span />} />;
  const addButtons = (act: StructureAct) =>
    underText(
      <ActAddButtons
        act={act}
        viewMode={view}
        structureMode={structureMode}
        onAddScene={addScene}
        onAddChapter={addChapter}
      />,
    );

  return (
    <Box sx={manuscriptSx} onKeyDown={moveBetweenScenes}>
      <div id="novel-top" />
      {withActs &&
        acts.map((act) => (
          <SceneChunk key={act.id} id={`act-${act.id}`} className="act" scenes={scenesOf({ acts: [act] })}>
            <Row
              main={<HeadingTitle kind="act" heading={act} mode={structureMode} />}
              outline={
                isOutlineSidebarOpen && <ActOutlineCard act={act} onDelete={actions.handleDeleteAct} />
              }
            />
            {act.chapters.map(chapterBlock)}
            {addButtons(act)}
          </SceneChunk>
        ))}
      {withActs && underText(<AddActButton viewMode={view} onAddAct={addAct} />)}
      {structureMode === 'chapters_scenes' && chapters.map(chapterBlock)}
      {structureMode === 'chapters_scenes' && acts[0] && addButtons(acts[0])}
      {structureMode === 'scenes_only' &&
        scenes(
          chapters.flatMap((chapter) => chapter.scenes.map((scene) => ({ scene, chapter: chapters[0]! }))),
        )}
      {structureMode === 'scenes_only' &&
        underText(<AddSceneButton chapterId={chapters[0]?.id} onAddScene={addScene} />)}
    </Box>
  );
});

const Row = ({ main, outline }: { main: ReactNode; outline: ReactNode }) => (
  <div className="row">
    <div className="main-column">{main}</div>
    {outline && <div className="outline-column">{outline}</div>}
  </div>
);
