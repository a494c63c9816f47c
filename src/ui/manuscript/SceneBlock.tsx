import { memo, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { texts } from '../i18n';
import { AppErrorBoundary } from '../kit/frame/AppErrorBoundary';
import { DeferredContent } from '../kit/frame/DeferredContent';
import { distanceFromScreen } from '../novel/distance-from-screen';
import { useLatestNovel } from '../novel/NovelEditorProvider';
import type { StructureScene } from '../novel/novel-structure';
import { useQueuedRender } from '../novel/render-queue';
import { useStoredText } from '../novel/use-scene-texts';
import { UnseenSummary } from './find/UnseenSummary';
import { useManuscript } from './manuscript-context';
import { SceneEditor } from './SceneEditor';
import { SceneOutlinePanel } from './SceneOutlinePanel';
import { useExpectedHeight } from './scene-height';

/** These properties leave out the chapter. It changes with each of its scenes, and all others would render again. */
export interface SceneBlockProps {
  scene: StructureScene;
  /** The name with the chapter. */
  name: string;
  number: number;
  chapterPosition: number;
  actPosition: number;
}

/** A scene on the page. Its editor and its outline are created later, those nearest to the screen first. */
export const SceneBlock = memo(function SceneBlock(props: SceneBlockProps) {
  const { scene, name } = props;
  const { isOutlineOpen } = useManuscript();
  const container = useRef<HTMLElement>(null);
  const stored = useStoredText(scene.id);
  const { texts: sceneTexts } = useLatestNovel();
  const isWrittenIn = sceneTexts.isCreatedHere(scene.id) || isWriterIn(scene.id);
  const isRendered = useQueuedRender(container, {
    id: scene.id,
    isReady: stored !== undefined,
    isUrgent: isWrittenIn,
  });
  const isNear = useHasBeenNear(container, isRendered);
  const height = useExpectedHeight([scene]);
  return (
    <section
      ref={container}
      id={`scene-${scene.id}`}
      data-scene-id={scene.id}
      className="row scene"
      style={{ containIntrinsicBlockSize: `auto ${height}px` }}
    >
      {!isRendered && <div style={{ height }} />}
      {isRendered && stored !== undefined && (
        <AppErrorBoundary translate={texts.translate}>
          <div className="main-column">
            <SceneEditor scene={scene} stored={stored} name={name} container={container} />
          </div>
          {isOutlineOpen && (
            <div className="outline-column">
              {isNear && (
                <DeferredContent height={128} isDeferred={isWrittenIn}>
                  <SceneOutlinePanel {...props} />
                </DeferredContent>
              )}
              {!isNear && scene.summary && (
                <UnseenSummary sceneId={scene.id} summary={scene.summary} container={container} />
              )}
            </div>
          )}
        </AppErrorBoundary>
      )}
    </section>
  );
});

/**
 * Whether the writer is in a scene. When a scene moves to another chapter, it is created there before the old one goes.
 */
const isWriterIn = (sceneId: string) =>
  document.activeElement?.closest('[data-scene-id]')?.getAttribute('data-scene-id') === sceneId;

/** Returns true once the scene has been near the screen. `isRendered` is true for the scene at which the page opens. */
function useHasBeenNear(container: RefObject<HTMLElement | null>, isRendered: boolean): boolean {
  const [isNear, setNear] = useState(isRendered);
  useLayoutEffect(() => {
    const element = container.current;
    if (!element || isNear) return;
    if (distanceFromScreen(element) < window.innerHeight) return setNear(true);
    const onChange = (event: Event) => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setNear(true);
    };
    element.addEventListener('contentvisibilityautostatechange', onChange);
    return () => element.removeEventListener('contentvisibilityautostatechange', onChange);
  }, [container, isNear]);
  return isNear;
}
