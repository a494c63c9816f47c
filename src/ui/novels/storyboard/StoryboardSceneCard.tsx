/*
 * Renders a scene as a card in two stages. Until `useQueuedRender` gives it its turn, it has a
 * plain heading and the summary as text; then `Content` replaces these with the header, its tools
 * and the full summary. `Heading` is used in both stages, so the name looks the same before and
 * after.
 */
import { memo, useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import type { StoryboardLayout } from '../../manuscript/ManuscriptToolbar';
import { SceneCardSummary } from '../../manuscript/SceneCardSummary';
import type { StructureScene } from '../../novel/novel-structure';
import { PartNames } from '../../novel/PartNames';
import { headingTag, usePartName } from '../../novel/part-names';
import { useQueuedRender } from '../../novel/render-queue';
import { useWordsOf } from '../../novel/use-scene-texts';
import { CardHeader } from './CardHeader';
import { useStoryboardContext } from './storyboard-context';

interface StoryboardSceneCardProps {
  scene: StructureScene;
  /** The position in its list, from 1. */
  sceneNumber: number;
  /**
   * Chapter cards leave this out and get `list`.
   */
  layout?: StoryboardLayout;
}

/** The card of a scene. There may be hundreds, so one that is not visible shows only its text until its turn. */
export const StoryboardSceneCard = memo(function StoryboardSceneCard(props: StoryboardSceneCardProps) {
  const { scene, sceneNumber, layout = 'list' } = props;
  const translate = useTexts();
  // The ref sits on the outer article, which stays in place through both stages, so the queue
  // keeps the same element to watch.
  const card = useRef<HTMLElement>(null);
  const isRendered = useQueuedRender(card);
  // The number is passed in because it depends on the list: within a chapter it restarts, while in
  // the flat list of scenes it runs on.
  const label = usePartName()('scene', sceneNumber);
  return (
    <article
      ref={card}
      className={`scene-card ${layout}`}
      data-scene-id={scene.id}
      aria-label={translate('novels.storyboard.sceneCard.card', { name: label })}
    >
      {isRendered ? (
        <Content scene={scene} label={label} />
      ) : (
        <>
          <header>
            <Heading scene={scene} label={label} />
          </header>
          <div className="scene-summary">{scene.summary}</div>
          <div className="scene-menus" />
        </>
      )}
    </article>
  );
});

interface PartsProps {
  scene: StructureScene;
  /** The default name, such as "Scene 3". */
  label: string;
}

/**
 * With the label "Scene 3" and the subtitle "Fog" it reads "Scene 3: Fog"; without a subtitle,
 * just "Scene 3". The heading level follows the structure mode.
 */
function Heading({ scene: { subtitle }, label }: PartsProps) {
  const Level = headingTag('scene', useStoryboardContext().structureMode);
  return (
    <Level className="scene-heading">
      <PartNames>{subtitle ? `${label}: ${subtitle}` : label}</PartNames>
    </Level>
  );
}

/**
 * Mounted only after the card's turn has come, so hidden cards don't yet pay for the menu, the
 * link and the word count.
 */
function Content({ scene, label }: PartsProps) {
  const { novelId, onCopyScene, onDeleteScene } = useStoryboardContext();
  return (
    <>
      <CardHeader
        kind="scene"
        id={scene.id}
        part={label}
        count={<Words sceneId={scene.id} />}
        onCopy={() => onCopyScene(scene)}
        onDelete={() => onDeleteScene(scene.id)}
      >
        <Heading scene={scene} label={label} />
      </CardHeader>
      <SceneCardSummary scene={scene} sceneName={label} novelId={novelId} />
    </>
  );
}

/**
 * A component of its own, so that a new word count renders just this text again and not the whole
 * card.
 */
function Words({ sceneId }: { sceneId: string }) {
  const translate = useTexts();
  const count = useWordsOf([sceneId]);
  return translate('novels.storyboard.sceneCard.words', { count });
}
