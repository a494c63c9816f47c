/*
 * Lays out the summary of a scene, its chips and its menus. `useSceneLinks` supplies the four
 * functions that change labels and lore links, and chips and menus share them, so removing an
 * entry by its chip or in the lore menu takes the same path. The component keeps no state: what it
 * shows comes from `scene`.
 */
import type { ReactNode } from 'react';
import type { StructureScene } from '../novel/novel-structure';
import { SceneLabelChips, SceneLabelMenu } from '../novel/SceneLabels';
import { SceneLoreChips, SceneLoreMenu } from '../novel/SceneLore';
import { useSceneLinks } from '../novel/scene-changes';
import { SceneSummary } from './SceneSummary';

interface SceneCardSummaryProps {
  scene: StructureScene;
  novelId: string;
  /** The name for screen readers. */
  sceneName: string;
  /**
   * Comes first in the row of menus, before those for labels and lore.
   */
  actionsMenu?: ReactNode;
}

/** The summary, labels and linked lore of a scene, with the menus that change them. */
export function SceneCardSummary(props: SceneCardSummaryProps) {
  const { scene, novelId, actionsMenu, sceneName } = props;
  const { addLabel, removeLabel, addEntry, removeEntry } = useSceneLinks(scene);
  // With no labels and no linked entries the sum is 0 and the wrapper is left out, so no empty
  // element takes up space.
  const hasChips = scene.labels.length + scene.manuallyAddedLoreEntryIds.length > 0;
  return (
    <>
      <SceneSummary scene={scene} sceneName={sceneName} />
      {hasChips && (
        <div className="scene-chips">
          <SceneLabelChips labels={scene.labels} handleDeleteLabel={removeLabel} />
          <SceneLoreChips
            novelId={novelId}
            assignedEntryIds={scene.manuallyAddedLoreEntryIds}
            handleDeleteEntry={removeEntry}
          />
        </div>
      )}
      <div className="scene-menus">
        {actionsMenu}
        <SceneLabelMenu assignedLabels={scene.labels} onAdd={addLabel} novelId={novelId} />
        <SceneLoreMenu
          assignedEntryIds={new Set(scene.manuallyAddedLoreEntryIds)}
          onAdd={addEntry}
          onRemove={removeEntry}
          novelId={novelId}
        />
      </div>
    </>
  );
}
