import { Alert, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useQuery } from '@tanstack/react-query';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { Loading } from 'react-admin';
import { messageOf } from '../kit/errors';
import { LoadFailure, NovelNotFound } from '../kit/notices/Notices';
import { loreQuery } from '../novel/lore-of-novel';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import type { NovelStructure } from '../novel/novel-structure';
import { RenderQueue, RenderQueueContext } from '../novel/render-queue';
import { SceneSurroundingsProvider } from '../novel/SceneSurroundings';
import { useSceneTexts, useStoredText } from '../novel/use-scene-texts';
import { manuscriptExtras } from './added-parts';
import { useClicksBesideText } from './clicks-beside-text';
import { NovelSearchProvider } from './find/NovelSearchProvider';
import { ManuscriptText } from './ManuscriptText';
import { ManuscriptToolbar } from './ManuscriptToolbar';
import { useOutlineSidebar } from './outline-preference';
import { useDestination, useRememberedPlace } from './remembered-place';

/** The writing screen, with the whole novel on one page. */
export function ManuscriptScreen() {
  const { novelStructure, isLoading, error } = useNovelEditor();
  const outline = useOutlineSidebar();
  if (isLoading || (novelStructure && outline.isLoading)) return <Loading />;
  if (error) return <LoadFailure text="novels.manuscript.novelEdit.failedToLoadStructure" error={error} />;
  if (!novelStructure) return <NovelNotFound />;
  return <Manuscript key={novelStructure.id} structure={novelStructure} />;
}

/** The toolbar and the other parts around the text. They do not render when the manuscript does. */
const ManuscriptExtras = memo(function ManuscriptExtras({ novelId }: { novelId: string }) {
  return (
    <>
      <ManuscriptToolbar />
      {manuscriptExtras.map((Extra, index) => (
        <Extra key={index} novelId={novelId} />
      ))}
    </>
  );
});
/** The same element for every render of the screen, so that React leaves the text alone. */
const manuscriptText = <ManuscriptText />;

function Manuscript({ structure }: { structure: NovelStructure }) {
  const [isBrowsingMatches, setBrowsingMatches] = useState(false);
  const destination = useDestination(structure);
  const { sceneId } = destination;
  const [queue] = useState(() => new RenderQueue(sceneId));
  const { error } = useSceneTexts(sceneId);
  // The page waits for the scene at which it opens, and for its lore. Their height is unknown before, and everything below would jump.
  const isTextKnown = useStoredText(sceneId) !== undefined;
  const lore = useQuery(loreQuery(structure.id));
  const isHeightKnown = (isTextKnown && !lore.isLoading) || !sceneId || error !== null;
  const text = useRef<HTMLDivElement>(null);
  useRememberedPlace({
    structure,
    destination,
    isReady: isHeightKnown,
    mayBeSaved: !isBrowsingMatches,
    text,
    queue,
  });
  useClicksBesideText();
  // The visible scenes get their editors before the browser paints.
  useLayoutEffect(queue.runInView);
  // The next screen opens at its top.
  useLayoutEffect(() => () => window.scrollTo(0, 0), []);
  return (
    <RenderQueueContext value={queue}>
      <SceneSurroundingsProvider novelId={structure.id}>
        <NovelSearchProvider novelId={structure.id} onBrowsing={setBrowsingMatches}>
          <Typography component="h1" sx={visuallyHidden}>
            {structure.title}
          </Typography>
          <ManuscriptExtras novelId={structure.id} />
          {error && <Alert severity="error">{messageOf(error)}</Alert>}
          <div ref={text} style={{ opacity: isHeightKnown ? undefined : 0 }}>
            {manuscriptText}
          </div>
        </NovelSearchProvider>
      </SceneSurroundingsProvider>
    </RenderQueueContext>
  );
}
