import { Alert, Box, CircularProgress, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useLayoutEffect, useRef, useState } from 'react';
import { useLocation, useNavigationType } from 'react-router';
import { useFormatSettings } from '../editor/format-settings';
import { messageOf } from '../kit/errors';
import { LoadFailure, NovelNotFound } from '../kit/notices/Notices';
import { useLoreOfNovel } from '../novel/lore-of-novel';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import { NearestFirst, NearestFirstContext } from '../novel/nearest-first';
import { type NovelStructure, scenesOf } from '../novel/novel-structure';
import { SceneSurroundingsProvider } from '../novel/SceneSurroundings';
import { useSceneTexts, useStoredText } from '../novel/use-scene-texts';
import { sceneAt, targetOf, useArrival } from './arrival';
import { useClicksBesideText } from './clicks-beside-text';
import { NovelSearchProvider } from './find/NovelSearchProvider';
import { ManuscriptText } from './ManuscriptText';
import { ManuscriptToolbar } from './ManuscriptToolbar';
import { useManuscriptView } from './ManuscriptViewSwitcher';
import { useOutlinePreference } from './outline-preference';
import { manuscriptFixtures } from './places';
import { useRememberedPlace } from './remembered-place';
import { SteadyStructure } from './SteadyStructure';
import { useSteadyTop } from './steady-top';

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
  const [isOwnPlace, setOwnPlace] = useState(true);
  const location = useLocation();
  const target = targetOf(location);
  const firstScene = sceneAt(structure, target) ?? scenesOf(structure)[0]?.id ?? '';
  // Who comes back by the history has chosen it long ago, and may have gone on writing elsewhere.
  const isChoice =
    useNavigationType() !== 'POP' && (target?.entryId === '' || Boolean(location.state?.isChosen));
  const chosenScene = isChoice ? (target ? sceneAt(structure, target) : firstScene) : undefined;
  const [queue] = useState(() => new NearestFirst(firstScene));
  const { error } = useSceneTexts(firstScene);
  // Until then nobody knows exactly how high the scene and the lore beside it are, and what stands below would jump.
  const isTextKnown = useStoredText(firstScene) !== undefined;
  const lore = useLoreOfNovel(structure.id);
  const isMeasured = (isTextKnown && !lore.isLoading) || !firstScene || error !== null;
  const hasArrived = useArrival();
  const { settings } = useFormatSettings();
  const { view } = useManuscriptView();
  useRememberedPlace({
    structure,
    hasArrived,
    isOwnPlace: isOwnPlace && settings.rememberCursorPosition !== false,
    withHeadings: view !== 'all',
    chosenScene,
    firstScene,
  });
  useClicksBesideText();
  const text = useRef<HTMLDivElement>(null);
  useSteadyTop(text, hasArrived);
  // What is in view comes to life before the page is drawn.
  useLayoutEffect(queue.runInView);
  useLayoutEffect(() => () => window.scrollTo(0, 0), []);
  return (
    <NearestFirstContext value={queue}>
      <SceneSurroundingsProvider novelId={structure.id}>
        <NovelSearchProvider novelId={structure.id} onViewPositionPersistenceChange={setOwnPlace}>
          <Typography component="h1" sx={visuallyHidden}>
            {structure.title}
          </Typography>
          <ManuscriptToolbar mode="manuscript" />
          {manuscriptFixtures.map((Fixture, index) => (
            <Fixture key={index} novelId={structure.id} />
          ))}
          {error && <Alert severity="error">{messageOf(error)}</Alert>}
          <div ref={text} style={{ opacity: isMeasured ? undefined : 0 }}>
            <SteadyStructure mode={structure.structureMode}>
              <ManuscriptText structure={structure} />
            </SteadyStructure>
          </div>
        </NovelSearchProvider>
      </SceneSurroundingsProvider>
    </NearestFirstContext>
  );
}
