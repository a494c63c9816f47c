/*
 * Shows the panel beside a scene: its heading with the word count, its point of view, its summary
 * and links, and the menu of actions. `SceneOutlinePanel` works out the names, and small
 * components below it read their own data, so that a new word count, for example, need not render
 * the whole panel. `SceneActions` carries out the menu's commands; those that change or store the
 * scene go through the bridge and report failures as notifications.
 */
import { memo, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { flushSync } from 'react-dom';
import { useNavigate } from 'react-router';
import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { focusField } from '../kit/keys/focus-new-field';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { useCopyStructureText } from '../novel/copy-structure-text';
import { useLoreOfNovel } from '../novel/lore-of-novel';
import type { StructureScene } from '../novel/novel-structure';
import { PartNames } from '../novel/PartNames';
import { headingTag, shownParts, usePartName } from '../novel/part-names';
import { StructureActionsMenu } from '../novel/StructureActionsMenu';
import { useSceneChange } from '../novel/scene-changes';
import { useLatestText, useWordsOf } from '../novel/use-scene-texts';
import { useModelActions } from '../writing/summary/scene-actions';
import { useManuscript } from './manuscript-context';
import type { SceneBlockProps } from './SceneBlock';
import { SceneCardSummary } from './SceneCardSummary';
import { ScenePovDialog, usePovTypeLabel } from './ScenePov';

/** The panel beside a scene's text, with its name, summary and menu. */
export const SceneOutlinePanel = memo(function SceneOutlinePanel(props: SceneBlockProps) {
  const { scene, name } = props;
  const panel = useRef<HTMLElement>(null);
  usePublishedHeight(panel);
  const { novelId, structureMode } = useManuscript();
  const translate = useTexts();
  const nameOf = usePartName();
  const Heading = headingTag('scene', structureMode);
  // The full place, from act to scene. The menu uses all three names in its label, whatever the
  // structure mode.
  const place = [
    nameOf('act', positionToNumber(props.actPosition)),
    nameOf('chapter', positionToNumber(props.chapterPosition)),
    nameOf('scene', props.number),
  ];
  // Keeps the last names, as many as the mode shows: with two shown parts, chapter and scene
  // remain and the act is dropped. The list needs at least one part, since `slice(-0)` would keep
  // all three.
  const shownPlace = place.slice(-shownParts[structureMode].length);
  return (
    <aside
      ref={panel}
      className="outline-panel"
      aria-label={translate('novels.parts.sceneOutline', { place: shownPlace.join(' ') })}
    >
      <Heading className="outline-title">
        <PartNames>{name}</PartNames>
        <SceneWords sceneId={scene.id} />
      </Heading>
      <PovLine pov={scene.pov} />
      <SceneCardSummary
        sceneName={name}
        scene={scene}
        novelId={novelId}
        actionsMenu={<SceneActions scene={scene} name={name} label={place.join(' ')} />}
      />
    </aside>
  );
});

/** Tells the styles how high the panel is. One that is higher than the window stays beside the text with its end. */
function usePublishedHeight(panel: RefObject<HTMLElement | null>) {
  // The panel is rendered unconditionally, so the ref is filled when this effect runs, which the
  // `!` below relies on.
  useLayoutEffect(() => {
    const { current } = panel;
    const observer = new ResizeObserver(([entry]) => {
      // The border box includes padding and border, so the styles get the full outer height. The
      // observer also reports once when it starts, which sets the first value.
      current!.style.setProperty('--panel-height', `${entry!.borderBoxSize[0]!.blockSize}px`);
    });
    observer.observe(current!);
    return () => observer.disconnect();
  }, [panel]);
}

function SceneWords({ sceneId }: { sceneId: string }) {
  const translate = useTexts();
  const count = useWordsOf([sceneId]);
  // An empty scene shows no count, and the dash before it goes as well.
  if (count === 0) return null;
  return (
    <span className="outline-words"> — {translate('novels.storyboard.sceneCard.words', { count })}</span>
  );
}

function PovLine({ pov }: Pick<StructureScene, 'pov'>) {
  const translate = useTexts();
  const labelOf = usePovTypeLabel();
  const { data: entries } = useLoreOfNovel(useManuscript().novelId);
  // Returns after the hooks, because React needs them called in the same order at each render.
  if (!pov?.type) return null;
  // Stays undefined while the lore loads or if no entry has this id. The line then shows the type
  // alone.
  const character = entries?.find(({ id }) => id === pov.characterId)?.name;
  return (
    <p className="outline-pov">
      {translate('novels.pov.line', { pov: labelOf(pov.type) })}
      {character && ` — ${character}`}
    </p>
  );
}

interface SceneActionsProps extends Pick<SceneBlockProps, 'scene' | 'name'> {
  /**
   * The full place of the scene, used as the prefix of the menu's accessible names; `name` is the
   * scene's own name.
   */
  label: string;
}

function SceneActions({ scene, label, name }: SceneActionsProps) {
  const { novelId, actions } = useManuscript();
  const translate = useTexts();
  const notify = useNotify();
  const navigate = useNavigate();
  const { saveNow } = useSavingRegister();
  const { copyScene } = useCopyStructureText();
  const changeScene = useSceneChange(scene.id);
  const latestText = useLatestText();
  const [isPovOpen, setPovOpen] = useState(false);

  // Adds an empty subtitle or removes the present one. Removal sets null and so discards its text.
  const toggleSubtitle = async () => {
    try {
      // An empty subtitle still has a field, null has none.
      const subtitle = scene.subtitle == null ? '' : null;
      // The group keeps this apart from what was typed in the subtitle just before.
      const change = { subtitle, __undoGroupId: crypto.randomUUID() };
      // `flushSync` makes React render the change before the next line, so that the new field is
      // in the page when it is to get the focus. The returned promise is awaited only afterwards,
      // or the focus would wait for the storing. The group id goes to the bridge alone and is not
      // part of the local change.
      const storing = flushSync(() =>
        changeScene({ subtitle }, () => bridge.scenes.update(scene.id, change)),
      );
      if (subtitle !== null) focusField(`[data-search-scene-subtitle="${scene.id}"]`);
      // Awaited inside the `try`, so that a failed update leads to the notification.
      await storing;
    } catch (error) {
      notify('novels.notices.subtitleFailed', {
        type: 'warning',
        messageArgs: { message: messageOf(error) },
      });
    }
  };
  // Stores the scene's current text as a revision marked `manual`.
  const saveRevision = async () => {
    try {
      // Comes before the text is read, so that saving of what was just typed is started first.
      saveNow();
      const content = await latestText(scene.id);
      await bridge.sceneRevisions.create({ sceneId: scene.id, content, source: 'manual' });
      notify(translate('novels.actionsMenu.saveVersionSuccess'), { type: 'info' });
    } catch (error) {
      // The notification has a fixed text, so the cause appears only in the console.
      console.error(`Failed to save revision for scene ${scene.id}:`, error);
      notify(translate('novels.actionsMenu.saveVersionError'), { type: 'error' });
    }
  };
  return (
    <>
      <StructureActionsMenu
        ariaLabelPrefix={label}
        name={name}
        onCopy={() => copyScene(scene)}
        onDelete={() => actions.handleDeleteScene(scene.id)}
        subtitle={scene.subtitle ?? null}
        onToggleSubtitle={toggleSubtitle}
        onCustomizePov={() => setPovOpen(true)}
        onCompareRevisions={() => navigate(`/novels/${novelId}/diff?sceneId=${scene.id}`)}
        onSaveVersion={saveRevision}
        {...useModelActions(scene)}
      />
      {isPovOpen && <ScenePovDialog scene={scene} onClose={() => setPovOpen(false)} />}
    </>
  );
}
