import { Alert, Box, CircularProgress } from '@mui/material';
import { Fragment, memo, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import { useFormatSettings } from '../editor/format-settings';
import { LoadFailure, NovelNotFound } from '../novels/Notices';
import { messageOf } from '../shell/errors';
import { Nested } from '../shell/Nested';
import { useUIState } from '../shell/UIStateProvider';
import { ActAddButtons, AddActButton, AddSceneButton } from './AddButtons';
import { sceneAt, targetOf, useArrival } from './arrival';
import { NovelSearchProvider } from './find/NovelSearchProvider';
import { HeadingTitle } from './HeadingTitle';
import { ManuscriptToolbar } from './ManuscriptToolbar';
import { useManuscriptView } from './ManuscriptViewSwitcher';
import { manuscriptSx } from './manuscript-layout';
import { useNovelEditor } from './NovelEditorProvider';
import { NearestFirst, NearestFirstContext } from './nearest-first';
import {
  chaptersOf,
  type NovelStructure,
  type StructureAct,
  type StructureChapter,
  type StructureScene,
  scenesOf,
} from './novel-structure';
import { ActOutlineCard, ChapterOutlineCard } from './OutlineCards';
import { useOutlinePreference } from './outline-preference';
import { manuscriptFixtures, manuscriptProviders } from './places';
import { SceneBlock } from './SceneBlock';
import { SceneDivider } from './SceneDivider';
import { SceneStretch, stretchesOf } from './SceneStretch';
import { SceneSurroundingsProvider } from './SceneSurroundings';
import { useStructureActions } from './structure-actions';
import { useSceneTexts } from './use-scene-texts';
import { useViewPositionTracking } from './view-position';

/** The writing screen: a whole novel in one scroll. */
export function ManuscriptScreen() {
  const { novelStructure, isLoading, error } = useNovelEditor();
  const isOutlineKnown = useOutlinePreference(novelStructure?.id);
  if (isLoading || (novelStructure && !isOutlineKnown)) return <Waiting />;
  if (error) return <LoadFailure text="novels.manuscript.novelEdit.failedToLoadStructure" error={error} />;
  if (!novelStructure) return <NovelNotFound />;
  return <Manuscript key={novelStructure.id} structure={novelStructure} />;
}

/** Shows only when there is something to wait for. */
const Waiting = () => (
  <Box
    sx={{
      display: 'flex',
      justifyContent: 'center',
      pt: '30vh',
      animation: 'manuscript-waiting 0.4s 0.5s backwards',
      '@keyframes manuscript-waiting': { from: { opacity: 0 } },
    }}
  >
    <CircularProgress />
  </Box>
);

function Manuscript({ structure }: { structure: NovelStructure }) {
  const [queue] = useState(() => new NearestFirst());
  const [isOwnPlace, setOwnPlace] = useState(true);
  const location = useLocation();
  const { error } = useSceneTexts(sceneAt(structure, targetOf(location)));
  const hasArrived = useArrival(true);
  const { settings } = useFormatSettings();
  const structureKey = useMemo(() => keyOf(structure), [structure]);
  const isTracked = hasArrived && isOwnPlace && settings.rememberCursorPosition !== false;
  useViewPositionTracking(isTracked, structureKey, structure.id);
  // What is in view comes to life before the page is drawn.
  useLayoutEffect(queue.runInView);
  return (
    <Nested wrappers={manuscriptProviders}>
      <NearestFirstContext value={queue}>
        <SceneSurroundingsProvider novelId={structure.id}>
          <NovelSearchProvider novelId={structure.id} onViewPositionPersistenceChange={setOwnPlace}>
            <ManuscriptToolbar mode="manuscript" />
            {manuscriptFixtures.map((Fixture, index) => (
              <Fixture key={index} novelId={structure.id} />
            ))}
            {error && <Alert severity="error">{messageOf(error)}</Alert>}
            <Parts structure={structure} />
          </NovelSearchProvider>
        </SceneSurroundingsProvider>
      </NearestFirstContext>
    </Nested>
  );
}

/** Changes whenever parts come, go or change places. */
const keyOf = ({ acts }: NovelStructure) =>
  acts
    .map(({ id, chapters }) => {
      const parts = chapters.map(
        (chapter) => `${chapter.id}:${chapter.scenes.map((scene) => scene.id).join()}`,
      );
      return `${id}:${parts.join('|')}`;
    })
    .join(';');

interface PlacedScene {
  scene: StructureScene;
  chapter: StructureChapter;
}

const Parts = memo(function Parts({ structure }: { structure: NovelStructure }) {
  const { id: novelId, acts, structureMode = 'acts_chapters_scenes' } = structure;
  const { refetch } = useNovelEditor();
  const { isOutlineSidebarOpen } = useUIState();
  const { view } = useManuscriptView();
  const actsRef = useRef(acts);
  actsRef.current = acts;
  const actions = useStructureActions({ refetch, actsRef });
  const isBusy = actions.isCreating || actions.isDeleting;
  const addScene = async (chapterId: string) => {
    const scene = await actions.handleAddScene(chapterId);
    if (scene) enterWhenThere(`#scene-${scene.id} .ProseMirror`);
  };
  const addChapter = async (actId: string) => {
    const chapter = await actions.handleAddChapter(actId);
    if (chapter) enterWhenThere(`#chapter-${chapter.id} textarea`);
  };
  const addAct = async () => {
    const act = await actions.handleAddAct(novelId);
    if (act) enterWhenThere(`#act-${act.id} textarea`);
  };
  const orderOf = useMemo(
    () => new Map(scenesOf(structure).map(({ id }, index) => [id, index])),
    [structure],
  );
  const chapters = chaptersOf(structure);
  const positionOf = new Map(acts.flatMap((act) => act.chapters.map(({ id }) => [id, act.position])));
  const firstPosition = acts[0]?.position ?? 1;
  const withActs = structureMode === 'acts_chapters_scenes';

  const scenes = (list: PlacedScene[], heading?: ReactNode) =>
    stretchesOf(list).map(({ key, items }, stretchIndex) => (
      <SceneStretch key={key} sceneIds={items.map(({ scene }) => scene.id)}>
        {stretchIndex === 0 && heading}
        {items.map(({ scene, chapter }, index) => (
          <Fragment key={scene.id}>
            {stretchIndex + index > 0 && (
              <Row main={<SceneDivider />} outline={isOutlineSidebarOpen && <span />} />
            )}
            <SceneBlock
              scene={scene}
              chapter={chapter}
              actPosition={withActs ? (positionOf.get(chapter.id) ?? firstPosition) : firstPosition}
              orderIndex={orderOf.get(scene.id)!}
              novelId={novelId}
              structureMode={structureMode}
              onDeleteScene={actions.handleDeleteScene}
            />
          </Fragment>
        ))}
      </SceneStretch>
    ));
  const chapterBlock = (chapter: StructureChapter) => (
    <section key={chapter.id} id={`chapter-${chapter.id}`} className="chapter">
      {scenes(
        chapter.scenes.map((scene) => ({ scene, chapter })),
        <Row
          main={<HeadingTitle kind="chapter" heading={chapter} />}
          outline={
            isOutlineSidebarOpen && (
              <ChapterOutlineCard chapter={chapter} onDelete={actions.handleDeleteChapter} />
            )
          }
        />,
      )}
    </section>
  );
  const addButtons = (act: StructureAct) => (
    <ActAddButtons
      act={act}
      viewMode={view}
      structureMode={structureMode}
      isBusy={isBusy}
      onAddScene={addScene}
      onAddChapter={addChapter}
    />
  );

  return (
    <Box sx={manuscriptSx}>
      <div id="novel-top" />
      {withActs &&
        acts.map((act) => (
          <section key={act.id} id={`act-${act.id}`} className="act">
            <Row
              main={<HeadingTitle kind="act" heading={act} />}
              outline={
                isOutlineSidebarOpen && <ActOutlineCard act={act} onDelete={actions.handleDeleteAct} />
              }
            />
            {act.chapters.map(chapterBlock)}
            {addButtons(act)}
          </section>
        ))}
      {withActs && <AddActButton viewMode={view} disabled={isBusy} onAddAct={addAct} />}
      {structureMode === 'chapters_scenes' && chapters.map(chapterBlock)}
      {structureMode === 'chapters_scenes' && acts[0] && addButtons(acts[0])}
      {structureMode === 'scenes_only' &&
        scenes(
          chapters.flatMap((chapter) => chapter.scenes.map((scene) => ({ scene, chapter: chapters[0]! }))),
        )}
      {structureMode === 'scenes_only' && chapters[0] && (
        <AddSceneButton chapterId={chapters[0].id} disabled={isBusy} onAddScene={addScene} />
      )}
    </Box>
  );
});

/** The writer goes on in what they have just added. */
function enterWhenThere(selector: string, attempts = 120) {
  const field = document.querySelector<HTMLElement>(selector);
  if (!field) {
    if (attempts > 0) requestAnimationFrame(() => enterWhenThere(selector, attempts - 1));
    return;
  }
  field.focus();
  if (field instanceof HTMLTextAreaElement) field.select();
  field.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

const Row = ({ main, outline }: { main: ReactNode; outline: ReactNode }) => (
  <div className="row">
    <div className="main-column">{main}</div>
    {outline && <div className="outline-column">{outline}</div>}
  </div>
);
